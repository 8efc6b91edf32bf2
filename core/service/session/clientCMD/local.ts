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
 * Local commands of the page, which the host handles itself. They return no payload, so nothing is sent under their
 * name.
 */
export const localRows: Record<string, RowBuilder> = {
  [CMD.cLog]: ([level, text]) => {
    important(`[ADMIN-console.${level}]: ${text}`);
    return undefined;
  },

  /** Loads the user's own dialog with another user, for the days between two times. */
  [CMD.History]: ([uin, dtFrom, dtTo], connection) => {
    const people = { UIN1: connection.UserInfo.UIN, UIN2: uin };
    void loadLogs(connection, { CMD: CMD.History, Type: "private", dtFrom, dtTo, ...people, BufferSize: 1_500_000 });
    return undefined;
  },

  /** Loads the logs of one type. Further parameters are passed as JSON. */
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

  /** Stores a user's new picture in the profile, then informs the server. */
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
