import { existsSync } from "node:fs";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { LoadFile } from "../files.ts";
import { LogFiles } from "../logFiles.ts";
import { log, logLevel, warn } from "../quorlConsole.ts";
import { OVPathes, OVServer } from "../records.ts";
import { formatDate } from "../text.ts";
import { serverErrorText } from "../textTables.ts";
import type { ClientConnect } from "./ovconnect.ts";

/** A log request of the page. Times are in milliseconds, as numbers or texts. */
export interface LogRequest {
  /** The command with which the records are sent to the page. */
  CMD: string;
  Type: unknown;
  dtFrom: unknown;
  dtTo: unknown;
  /** The two users of a private dialog. */
  UIN1?: unknown;
  UIN2?: unknown;
  /** The ID of a conference. */
  UID?: unknown;
  /** The length of a record in characters. */
  BufferSize?: unknown;
  /** Returned with each record. */
  original?: unknown;
}

/** The right that a log requires, the error if it is missing, and the name of the log's file in the folder of a day. */
interface LogKind {
  right: number;
  error: number;
  file(request: LogRequest): string;
}

const { RS } = CMD;
const integer = (value: unknown): number => Number.parseInt(String(value), 10) || 0;
const dialogLog = ({ UIN1, UIN2 }: LogRequest): string =>
  `${[integer(UIN1), integer(UIN2)].sort((one, other) => one - other).join("_")}.log`;

const kinds: Partial<Record<string, LogKind>> = {
  selfPrivate: { right: RS.QWEBAllowViewLogsSelfPrivates, error: 140, file: dialogLog },
  private: { right: RS.QWEBAllowViewLogsAllPrivates, error: 139, file: dialogLog },
  channels: { right: RS.QWEBAllowViewLogsAllChannels, error: 138, file: ({ UID }) => `txtch_${integer(UID)}.log` },
  ftp: { right: RS.QWEBAllowViewFTPLog, error: 137, file: () => "ftp.log" },
  system: { right: RS.QWEBAllowViewSystemLog, error: 141, file: () => "system.log" },
  node: { right: RS.QWEBAllowViewNodeLogs, error: 142, file: () => "node.log" },
  script: { right: 132, error: 169, file: () => "script.log" },
  audit: { right: RS.QWEBAllowViewAuditLogs, error: 143, file: () => "audit.log" },
};

/** Connections whose page has cancelled the request. */
const cancelled = new WeakSet<ClientConnect>();

export const stopLogs = (connection: ClientConnect): void => void cancelled.add(connection);

/** Sends the logs of a range of days to the page, newest lines first, in records of a limited length. */
export async function loadLogs(connection: ClientConnect, request: LogRequest): Promise<void> {
  const { UIN1, UIN2 } = request;
  const me = integer(connection.UserInfo.UIN);
  const isOwn = request.Type === "private" && [UIN1, UIN2].some((uin) => integer(uin) === me);
  const type = isOwn ? "selfPrivate" : String(request.Type);
  const kind = Object.hasOwn(kinds, type) ? kinds[type] : undefined;
  if (!kind || !connection.checkRights(kind.right)) {
    const number = kind?.error ?? 0;
    connection.pushError(number);
    warn(`OVServer ERROR: [${number}] ${serverErrorText(number, [])}\nFor sID: ${connection.UserInfo.sessionID}`);
    return;
  }
  cancelled.delete(connection);
  const logs = new LogFiles(OVPathes.History);
  const from = Number(request.dtFrom);
  // Steps by calendar days, which have other lengths when daylight saving time begins or ends.
  for (const day = new Date(Number(request.dtTo)); day.getTime() >= from; day.setDate(day.getDate() - 1)) {
    const path = `${logs.folderOf(day)}/${kind.file(request)}`;
    log(`ClientToServCMD[CMD.Logs] ${path}`, logLevel.L_High);
    const text = existsSync(path) ? await LoadFile(path, type === "node" ? "utf8" : "win1251") : undefined;
    const common = {
      Date: formatDate(day, "dd.mm.yyyy"),
      Type: type,
      Params: request.original,
      ...(request.CMD === CMD.History && { UIN: UIN2 }),
    };
    const records =
      text === undefined ? [noFile] : splitIntoChunks(text, type === "node" ? "\n" : "\r\n", chunkLength(request));
    for (const record of records) {
      if (cancelled.has(connection)) return;
      connection.push(request.CMD, { ...common, ...record });
    }
  }
}

const noFile = { Source: "", Chunk: "0/0", LastChunk: true };

function chunkLength({ BufferSize }: LogRequest): number {
  const size = Number(BufferSize) || OVServer.sendBufferSize;
  return size > OVServer.maxUploadData ? OVServer.sendBufferSize : size;
}

/** Splits a file into records of whole lines, beginning at its end. */
function* splitIntoChunks(text: string, lineEnd: string, size: number) {
  const lines = text.split(lineEnd);
  let sent = 0;
  let pending: string[] = [];
  let length = 0;
  for (const [index, line] of [...lines.entries()].reverse()) {
    pending.push(`${line}\r`);
    length += line.length + 1;
    if (length < size && index > 0) continue;
    const FirstChunk = sent === 0;
    sent += length;
    const Source = pending.reverse().join("");
    yield { Source, Chunk: `${sent}/${text.length}`, FirstChunk, LastChunk: index === 0 };
    pending = [];
    length = 0;
  }
}
