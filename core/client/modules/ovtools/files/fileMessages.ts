/** The messages that files travel in. */
import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";

type Types = typeof CMD.msgType;

export interface FileMessage {
  Msg: string;
  MsgType: Types["AUDIO" | "EXCEL_NEW" | "FILE_NEW" | "IMAGE_NEW" | "VIDEO"];
}

/** What a message can say of a file beside the file's own facts. */
export interface FileWords {
  /** The text that came with a pasted picture. */
  Desc?: string;
  /** Seconds of a recording. */
  Duration?: number;
  RemoveAfterListening?: boolean;
}

/** The message of a file that is on the server. */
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
