import { mkdtempSync, rmdirSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import type { ClientInformation, Numeric } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { updateSwitches } from "../../client/modules/cmd/updateSwitches.ts";
import { hostState } from "../hostState.ts";
import { macAddress, systemName } from "../machine.ts";
import { info, log, logLevel } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { versionToInt } from "../text.ts";
import type { ClientConnect } from "./ovconnect.ts";
import { resolveTokenLogin } from "./tokenChain.ts";
import { commandLine } from "./wireLine.ts";

/** What the server sends about itself first. Any field may be missing. */
export interface ServerHandshake {
  /** The server's own ID, to which tokens belong. */
  ID?: string;
  HWID?: string;
  PortNode?: Numeric;
  HTTPS?: boolean;
  PortFTP?: Numeric;
  /** The organisation for which the server is registered. */
  Registered?: string;
  ServName?: string;
  ServerVer?: string;
  /** The ID of this connection for the server's file service. */
  CID?: Numeric;
  /** The server's time in UTC, "dd.mm.yyyy.hh.nn.ss.zzz". */
  CurrentDT?: string;
  Win32NextUpdatePacketVer?: string;
  MacUpdatePacketVer?: string;
  LinuxUpdatePacketVer?: string;
}

/** "Accessing error to the updates packet": the user has to update manually. */
const updateRefused = 147;

type UpdateStarter = (server: { ID?: string; PortNode?: Numeric; HTTPS?: boolean }) => void;

let startUpdate: UpdateStarter | undefined;
let lastHello: ClientInformation = {};
let serverHWID = "";

/** Sets the function that starts the client's update. It is called if a server offers a newer client. */
export function tryUpdateClient(starter: UpdateStarter): void {
  startUpdate = starter;
}

/** Returns what the client last sent to a server about itself. */
export const clientInformation = (): ClientInformation => lastHello;

export const getServerHWID = (): string => serverHWID;

/**
 * Stores the server's data and answers with the client's. Sends nothing if there is no way to log in, or if an update
 * starts.
 */
export function receiveHandshake(connection: ClientConnect, hello: ServerHandshake): void {
  connection.ServerInfo = hello;
  serverHWID = hello.HWID ?? "";
  OVServer.ServerID = hello.ID;
  OVServer.PortNode = hello.PortNode;
  OVServer.HTTPS = hello.HTTPS;
  OVServer.PortFTP = hello.PortFTP;
  OVServer.CID = hello.CID;
  info(`ServerID: ${hello.ID}`);
  log(() => `Hello:\n${JSON.stringify(hello)}`, logLevel.L_Full);

  if (!resolveTokenLogin(connection)) return;
  if (offersUpdate(hello)) {
    if (startUpdate && canUpdate()) {
      startUpdate({ ID: hello.ID, PortNode: hello.PortNode, HTTPS: hello.HTTPS });
      return;
    }
    // Users who run the client from its sources update those, and need no error at each login.
    if (!process.defaultApp || isSystemPackage()) connection.pushError(updateRefused);
  }
  connection.SendDataToServer(helloLine(connection));
}

function offersUpdate(hello: ServerHandshake): boolean {
  const packets: Partial<Record<string, string>> = {
    win32: hello.Win32NextUpdatePacketVer,
    darwin: hello.MacUpdatePacketVer,
    linux: hello.LinuxUpdatePacketVer,
  };
  return versionToInt(packets[process.platform], true) > versionToInt(OVServer.ClientVersion, true);
}

/** Whether the client belongs to a Linux distribution's packages, which may run it with the system's Electron. */
const isSystemPackage = (): boolean => process.platform === "linux" && process.execPath.startsWith("/usr/lib/");

/**
 * Whether the client can update itself. It can't if it runs from its sources or belongs to a Linux distribution's
 * packages, and it doesn't retry an update that has just failed.
 */
export const canUpdate = (): boolean =>
  !process.defaultApp && !process.argv.includes(updateSwitches.notUpdated) && !isSystemPackage() && isProgramWritable();

/**
 * Whether the user may write in the program's folder, which an administrator may have installed for all users. Tries it,
 * because Windows has no reliable way to ask.
 */
function isProgramWritable(): boolean {
  const { resourcesPath } = process;
  // Only Electron has this folder.
  if (!resourcesPath) return true;
  try {
    rmdirSync(mkdtempSync(join(resourcesPath, "update-")));
    return true;
  } catch {
    return false;
  }
}

function helloLine({ UserInfo, protocolVersion }: ClientConnect): string {
  const { ClientType, Secured, NodeUserAgent, NodeReferral } = UserInfo;
  const hello: ClientInformation = {
    ProtocolVer: protocolVersion,
    Client: ClientType,
    Packed: true,
    MAC: macAddress(),
    HardwareID: `${ClientType}-${hostState.myHWND}`,
    NetName: hostname(),
    Ver: OVServer.ClientVersion,
    OS: systemName(),
    Secured: Secured || "",
    UTC: 0,
    NodeRemoteIP: "",
    NodeUserAgent,
    NodeReferral,
    Interfaces: [],
  };
  lastHello = hello;
  log(() => JSON.stringify(hello), logLevel.L_High);
  hostState.isBrodcast = false;
  return commandLine(CMD.cs_hello, JSON.stringify(hello));
}
