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

/** What the server tells of itself before anything else. Every member may be missing. */
export interface ServerHandshake {
  /** The server's own identity, which tokens belong to. */
  ID?: string;
  HWID?: string;
  PortNode?: Numeric;
  HTTPS?: boolean;
  PortFTP?: Numeric;
  /** The organisation. */
  Registered?: string;
  ServName?: string;
  ServerVer?: string;
  /** Id of this connection for the server's file service. */
  CID?: Numeric;
  /** The server's clock in UTC, "dd.mm.yyyy.hh.nn.ss.zzz". */
  CurrentDT?: string;
  Win32NextUpdatePacketVer?: string;
  MacUpdatePacketVer?: string;
  LinuxUpdatePacketVer?: string;
}

/** "Accessing error to the updates packet": the user has to update by hand. */
const updateRefused = 147;

type UpdateStarter = (server: { PortNode?: Numeric; HTTPS?: boolean }) => void;

let startUpdate: UpdateStarter | undefined;
let lastHello: ClientInformation = {};
let serverHWID = "";

/** Gives the way to start the client's update, for servers that carry a newer client. */
export function tryUpdateClient(starter: UpdateStarter): void {
  startUpdate = starter;
}

/** What the client last told a server about itself. */
export const clientInformation = (): ClientInformation => lastHello;

/** Hardware id of the last server. */
export const getServerHWID = (): string => serverHWID;

/** Keeps the server's facts and answers with the client's, once it is settled how this login goes. */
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
      startUpdate({ PortNode: hello.PortNode, HTTPS: hello.HTTPS });
      return;
    }
    connection.pushError(updateRefused);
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

/**
 * What runs from its sources would start as the same again, and a distribution's package manager replaces its programs
 * itself. What has just failed would fail again.
 */
export const canUpdate = (): boolean =>
  !process.defaultApp &&
  !process.argv.includes(updateSwitches.notUpdated) &&
  !(process.platform === "linux" && process.execPath.startsWith("/usr/lib/")) &&
  mayReplaceProgram();

/** Not where an administrator has installed it for all users. Windows tells that only to those who try. */
function mayReplaceProgram(): boolean {
  const { resourcesPath } = process;
  // Electron alone has such a folder.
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
