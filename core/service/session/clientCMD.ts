import { clientCommands } from "../../client/modules/cmd/clientCommands.ts";
import { admAccessRows } from "./clientCMD/admAccess.ts";
import { admConferenceRows } from "./clientCMD/admConference.ts";
import { admServerRows } from "./clientCMD/admServer.ts";
import { admUserRows } from "./clientCMD/admUsers.ts";
import { boardRows } from "./clientCMD/boards.ts";
import { broadcastRows } from "./clientCMD/broadcast.ts";
import { conferenceRows } from "./clientCMD/conference.ts";
import { fileRows } from "./clientCMD/files.ts";
import { localRows } from "./clientCMD/local.ts";
import { mediaRows } from "./clientCMD/media.ts";
import { privateRows } from "./clientCMD/private.ts";
import { type Argument, type CommandRow, fill } from "./clientCMD/rows.ts";
import { sessionRows } from "./clientCMD/session.ts";
import { userRows } from "./clientCMD/users.ts";
import type { ClientConnect } from "./ovconnect.ts";
import { commandLine } from "./wireLine.ts";

const namedRows = {
  ...sessionRows,
  ...userRows,
  ...privateRows,
  ...conferenceRows,
  ...mediaRows,
  ...fileRows,
  ...broadcastRows,
  ...admUserRows,
  ...admServerRows,
  ...admAccessRows,
  ...admConferenceRows,
  ...boardRows,
};
export type BuiltCommand = keyof typeof namedRows;

/** How to build the payload of each command that the page may send, by command code or local name. */
export const ClientToServCMD: ReadonlyMap<string, CommandRow> = new Map<string, CommandRow>([
  ...Object.entries(namedRows).map(([name, row]) => [clientCommands[name as BuiltCommand], row] as const),
  ...Object.entries(localRows),
]);

/**
 * Returns the complete line of a command, or undefined if nothing is to be sent. Throws if an argument that has to be
 * JSON isn't.
 */
export function buildCommand(code: string, args: readonly Argument[], connection: ClientConnect): string | undefined {
  const row = ClientToServCMD.get(code) ?? "";
  const payload = typeof row === "string" ? fill(row, args) : row(args, connection);
  if (payload === undefined) return undefined;
  return commandLine(code, typeof payload === "string" ? payload : JSON.stringify(payload));
}
