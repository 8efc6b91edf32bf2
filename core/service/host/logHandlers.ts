import { existsSync } from "node:fs";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { LogFiles } from "../logFiles.ts";
import { error } from "../quorlConsole.ts";
import { OVPathes } from "../records.ts";
import type { HostHandlers } from "./handlers.ts";

/** Gives access to the client's log files. */
export function logHandlers(openPath: (path: string) => Promise<string>) {
  const logs = new LogFiles(OVPathes.History);
  return {
    [CMD.ce_get_logs_list]: () => logs.getDateRange(),
    [CMD.ce_get_logs_files]: (day, end) => logs.read(new Date(day), end),
    [CMD.ce_open_logs_folder]: async () => {
      const today = logs.folderOf(new Date());
      const folder = existsSync(today) ? today : OVPathes.History;
      const failure = await openPath(folder);
      if (failure) error(`ce_open_logs_folder.Error open: ${folder} :: ${failure}`);
    },
  } satisfies HostHandlers;
}
