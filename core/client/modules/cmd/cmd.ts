import { clientCommands } from "./clientCommands.ts";
import { ECMD } from "./ecmd.ts";
import * as enums from "./enums.ts";
import { Errors, nsInternalErrors } from "./errors.ts";
import { RS } from "./rights.ts";
import { serverCommands } from "./serverCommands.ts";
import { accordance, denied, serviceCommands } from "./serviceCommands.ts";
import { updateSwitches } from "./updateSwitches.ts";

/** Commands between the page and the host that aren't part of the server's protocol. */
const localCommands = {
  Login: "login",
  Register: "register",
  Reminde: "reminde",
  OK: "OK",
  Ping: "ping",
  History: "history",
  NewFoto: "newfoto",
  Logs: "logs",
  StopLogs: "stopLogs",
  Blocked: "blocked",
  cLog: "cLog",
  AdsFiles: "adsFiles",
  checkSSL: "checkSSL",
  generateCert: "generateCert",
  checkPush: "checkPush",
  getUrl: "getUrl",
  SrvError: "SrvError",
  StartTestUDP: "startTestUDP",
  StopTestUDP: "stopTestUDP",
  VerifySllKey: "verifySllKey",
  getUrlProcess: "getUrlProcess",
  getUrlAbort: "getUrlAbort",
  getUrlError: "getUrlError",
  downloadUpdateFile: "downloadUpdateFile",
  deleteFileUpdate: "deleteFileUpdate",
  checkUpdate: "checkUpdate",
  call_record_chunk: "call_record_chunk",
  call_record_finish: "call_record_finish",
  encode_qrcode: "encode_qrcode",
} as const;

/**
 * All command codes by name, and the enumerations used inside commands. Shared by the host and the page; never
 * modified.
 */
export const CMD = joined(
  localCommands,
  clientCommands,
  serverCommands,
  serviceCommands,
  updateSwitches,
  enums,
  {
    RS,
    Errors,
    nsInternalErrors,
    accordance,
    denied,
    updatePackets: ["updatewin32next.zip", "updatemac.zip", "updatelinux.zip"],
  } as const,
  ECMD,
);

type Joined<T> = T extends readonly [infer First, ...infer Rest] ? First & Joined<Rest> : unknown;

/** Like `{ ...a, ...b }`, but a hundred times faster for a thousand names. It runs at every start. */
function joined<T extends readonly object[]>(...tables: T): Readonly<Joined<T>> {
  return Object.assign({}, ...tables);
}

const codes = new Map<string, string>();
for (const value of Object.values<unknown>(CMD)) {
  if (typeof value === "string") codes.set(value, value);
}

/**
 * Returns the constant that equals `text`, or `undefined` if it isn't a command code. As an object key, the constant is
 * faster than a text that was just cut out of the received data.
 */
export function commandCode(text: string): string | undefined {
  return codes.get(text);
}

type TextValue<T> = { [K in keyof T]: T[K] extends string ? T[K] : never }[keyof T];
export type ClientCommandCode = TextValue<typeof clientCommands>;
export type ServerCommandCode = TextValue<typeof serverCommands>;
export type LocalCommandCode = TextValue<typeof localCommands>;
