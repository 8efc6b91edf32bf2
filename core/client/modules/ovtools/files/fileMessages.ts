/** Creates the messages that contain files. */
import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";

type Types = typeof CMD.msgType;

export interface FileMessage {
  Msg: string;
  MsgType: Types["AUDIO" | "EXCEL_NEW" | "FILE_NEW" | "IMAGE_NEW" | "VIDEO"];
}

/** Additional properties of a file message. */
export interface FileWords {
  /** The text sent together with a pasted picture. */
  Desc?: string;
  /** Length of a recording in seconds. */
  Duration?: number;
  RemoveAfterListening?: boolean;
}

/** Returns the message for a file that is already on the server. */
export function fileMessage(file: UploadOptions, words: FileWords = {}): FileMessage {
  const { Hash = "", FileName = "", fileSize: Size = 0, lastModifiedDate, resolution: Resolution = "-" } = file;
  const MsgType = (file.Type ?? CMD.msgType.FILE_NEW) as FileMessage["MsgType"];
  const { Desc = "", Duration = 0, RemoveAfterListening } = words;
  const body =
    MsgType === CMD.msgType.AUDIO
      ? { Hash, FileName, Size, Duration, ...(RemoveAfterListening && { RemoveAfterListening }) }
      : { Hash, FileName, UTCWriteTime: ovService.fileTimeStamp(lastModifiedDate), Size, Resolution, Desc };
  return { Msg: JSON.stringify(body), MsgType };
}
