import { CMD } from "../../../client/modules/cmd/cmd.ts";
import { checkDir, WriteFile } from "../../files.ts";
import { error, important } from "../../quorlConsole.ts";
import { OVPathes } from "../../records.ts";
import { StringToObj } from "../../text.ts";
import { loadLogs, stopLogs } from "../loadLogs.ts";
import { commandLine } from "../wireLine.ts";
import type { RowBuilder } from "./rows.ts";

const photoPrefix = "data:image/jpeg;base64,";

/**
 * Words of the page that the host answers by itself, in the same table as the commands. They send nothing of their own.
 */
export const localRows: Record<string, RowBuilder> = {
  [CMD.cLog]: ([level, text]) => {
    important(`[ADMIN-console.${level}]: ${text}`);
    return undefined;
  },

  /** The own dialog with a person, of the days between two times. */
  [CMD.History]: ([uin, dtFrom, dtTo], connection) => {
    const people = { UIN1: connection.UserInfo.UIN, UIN2: uin };
    void loadLogs(connection, { CMD: CMD.History, Type: "private", dtFrom, dtTo, ...people, BufferSize: 1_500_000 });
    return undefined;
  },

  /** The logs of a kind; what else it needs to know comes as JSON. */
  [CMD.Logs]: ([Type, dtFrom, dtTo, original], connection) => {
    const parameters = original ? StringToObj(String(original)) : {};
    if (parameters) void loadLogs(connection, { ...parameters, CMD: CMD.Logs, Type, dtFrom, dtTo, original });
    else error(`ClientToServCMD[CMD.Logs] incorrect json params data: ${original}`);
    return undefined;
  },
  [CMD.StopLogs]: (_args, connection) => {
    stopLogs(connection);
    return undefined;
  },

  /** Stores the new picture of a user in the profile, then tells the server about it. */
  [CMD.NewFoto]: ([uin, photo], connection) => {
    if (!/^\d+$/.test(String(uin))) throw new Error(`"${uin}" is not a user number`);
    if (typeof photo !== "string") throw new Error(`there is no picture for the user ${uin}`);
    const FileName = `profile-foto-${uin}.jpg`;
    const picture = Buffer.from(photo.slice(photoPrefix.length), "base64");
    checkDir(OVPathes.Uploads);
    void WriteFile(OVPathes.Uploads + FileName, picture).then((isStored) => {
      if (!isStored) return;
      connection.SendDataToServer(commandLine(CMD.cs_adm_set_user_foto, JSON.stringify({ UIN: uin, FileName })));
    });
    return undefined;
  },
};
