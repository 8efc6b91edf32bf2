/**
 * What stands in `Msg`, by message type. Most bodies are JSON that another client or the server wrote: their fields are
 * brought into form here, so that whoever draws or applies a message meets texts where it expects texts.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import { normalizePath } from "../files/ovPathSecurity.ts";
import {
  amount,
  type Body,
  bodyOf,
  flag,
  hash,
  listOf,
  name,
  number,
  numbers,
  type Reader,
  readRecord,
  text,
} from "../other/fields.ts";
import type { Reactions } from "./messageRecord.ts";

/** The JSON of some types is only the first line. */
const inFirstLine =
  <T>(read: Reader<T>): Reader<T> =>
  (source) =>
    read(typeof source === "string" ? source.split("\r\n", 1)[0] : source);

/** A file on the server: FILE_NEW, IMAGE_NEW, EXCEL_NEW, AUDIO and VIDEO. */
export type FileMessageBody = Body<typeof readFileBody>;
export const readFileBody = inFirstLine(
  bodyOf({
    Hash: hash,
    /** As sent, maybe with its folders. */
    FileName: name,
    UTCWriteTime: text,
    /** Bytes. */
    Size: amount,
    /** "640x480", or "-". */
    Resolution: text,
    /** The caption, or a copied table as text. */
    Desc: text,
    /** Seconds of sound or film, 0 when unknown. */
    Duration: amount,
    RemoveAfterListening: flag,
  }),
);

/** The older forms: IMAGE and CLIPBOARD_EXCEL, which newer types may carry too, and FILE. */
export function readImageLines(message: string): FileMessageBody {
  const [key, FileName = "", UTCWriteTime = "", , Resolution = ""] = message.split("\r\n");
  return { ...noFile, Hash: hash(key), FileName, UTCWriteTime, Resolution };
}
export function readFileLines(message: string): FileMessageBody {
  const [key, FileName = "", UTCWriteTime = "", size] = message.split("\r\n");
  return { ...noFile, Hash: hash(key), FileName, UTCWriteTime, Size: amount(size) };
}
const noFile = { Size: 0, Resolution: "-", Desc: "", Duration: 0, RemoveAfterListening: false };

/** BUNDLE_FILES: files and folders that were sent together. */
export type BundleFilesRecord = Body<typeof readBundle>;
export type BundledFile = NonNullable<BundleFilesRecord["Files"]>[number];
const path = (value: unknown): string => normalizePath(text(value));
const listOrNull = <T>(read: Reader<T>) => {
  const readList = listOf(read);
  return (value: unknown) => (Array.isArray(value) ? readList(value) : null);
};
export const readBundle = bodyOf({
  BundleID: text,
  Caption: name,
  /** `Path` is the folder of the file. A file that could not be sent is listed all the same. */
  Files: listOrNull(bodyOf({ Name: name, Path: path, Size: amount, Hash: hash, LastWriteTimeUTC: text, Failed: flag })),
  /** `Path` is the folder itself. */
  Folders: listOrNull(bodyOf({ Path: path })),
  TotalFiles: amount,
  TotalFolders: amount,
  TotalBytes: amount,
  FailedFileCount: amount,
});

/** LAN_LINK and ANY_LINK. */
export const readLink = (message: unknown) =>
  bodyOf({ Link: text, Desc: text })(typeof message === "string" ? message.replaceAll("\n", "") : message);

export const readYouTubeLink = inFirstLine(
  bodyOf({
    Title: name,
    Link: text,
    /** A PNG in base64, and its size. */
    Thumbnail: text,
    ThumbnailWidth: number,
    ThumbnailHeight: number,
    URLHash: text,
  }),
);

/** REPLY. The quoted message is one of any type. */
export type ReplyBody = Body<typeof readReply>;
export const readReply = bodyOf({
  Original: bodyOf({ UIN: number, Msg: text, Idx: number, MsgType: number, dtUTC: text }),
  Reply: bodyOf({ Msg: text, MsgType: number }),
});

export const readSourceCode = bodyOf({ Msg: text, Lang: text });

/** MULTILANG, a text for each language ("EN") and in `Default` the language for all others: gives the user's text. */
export const readMultilang = inFirstLine((source) => {
  const texts = readRecord(source) ?? {};
  const languages = [ovConst.Lang.toUpperCase(), text(texts.Default), "EN"];
  return languages.map((language) => text(texts[language])).find(Boolean) ?? null;
});

export type TableBody = Body<typeof readTable>;
export const readTable = bodyOf({
  Rows: number,
  Cols: number,
  Width: text,
  Color: text,
  CellVAlign: text,
  CellHAlign: text,
  CellBorderColor: text,
  Cells: listOf(
    bodyOf({
      /** From 0. */
      Row: number,
      Col: number,
      /** Formatted text. */
      Text: text,
      Width: number,
      Color: text,
      ColSpan: number,
      RowSpan: number,
    }),
  ),
});

/** BARCODE: what it says, and sometimes its picture, a PNG in base64. */
export const readBarcode = inFirstLine(bodyOf({ Format: text, Data: text, Body: text }));

/** MEDIA_CALL: how a call ended. */
export type MediaCallBody = Body<typeof readMediaCall>;
export const readMediaCall = bodyOf({
  UINFrom: number,
  UINTo: number,
  /** Seconds, negative when nobody answered. */
  Duration: number,
  State: number,
  /** 0 voice, 1 video, else the screen. */
  Type: number,
  ErrorNum: number,
  ErrorDesc: name,
});
/** MEDIA_CALL_START. */
export const readCallAttempt = bodyOf({ UINFrom: number, UINTo: number });

export type KanbanNotifyBody = Body<typeof readKanbanNotify>;
export const readKanbanNotify = bodyOf({
  /** One of `KanbanEvents`. */
  What: number,
  ProjectID: text,
  TaskID: text,
  CommentID: text,
  DisplayName: name,
  TaskName: name,
  Description: text,
  Comment: text,
  OldStageName: name,
  StageName: name,
  ProjectName: name,
});

/** `What` is one of `ForumNotify`, `Path` the place of the post in the forum. */
export const readForumNotify = bodyOf({ What: number, DisplayName: name, Topic: name, Path: text });

/** PRIVATE_REDIRECT: whose dialog goes on, who decided it, and with whom. */
export const readRedirect = bodyOf({
  UIN: number,
  UINFrom: number,
  UINTo: number,
  DisplayName: name,
  DisplayNameFrom: name,
  DisplayNameTo: name,
});

export const readBroadcastNotify = bodyOf({ ID: name, TotalCount: number, ReadCount: number, UIN: number });
export const readAction = bodyOf({ ActionIdx: number });
export const readGuestInvite = bodyOf({ Link: text });

export const readConfCreated = bodyOf({ Name: name, Topic: name, JoinUsers: numbers });
export const readConfInvited = bodyOf({ UINS: numbers });
/** CONF_TURN_OUT: the member who was removed. */
export const readConfTurnOut = bodyOf({ UIN: number, DisplayName: name });

/** MEDIA_CONF_START, _CLOSE, _JOIN and _LEAVE. Durations are in seconds. */
export type MediaConfNotice = Body<typeof readMediaConf>;
export const readMediaConf = bodyOf({
  Type: number,
  Duration: number,
  Users: listOf(bodyOf({ UIN: number, Invoker: flag, Duration: number })),
});

/** TEXT_MODIFY and ADM_DELETE_MESSAGE. `Type` 0 is for all, 1 for the clients of the author alone. */
export const readTextModify = bodyOf({ Idx: number, Type: number, MsgNew: text });
export const readDeletion = bodyOf({ Idx: number, Type: number });

/** REACTION: the message and its new reactions, which replace all earlier ones. */
export const readReaction = bodyOf({ Idx: number, Reactions: readReactions });

/** What stands in the record of a message, or in the notice of a change. */
export function readReactions(source: unknown): Reactions {
  const record = readRecord(source);
  const Total = Array.isArray(record?.Total) ? record.Total.map(text) : [];
  const Details = Object.entries(readRecord(record?.Details) ?? {}).map(([uin, code]) => [uin, text(code)]);
  return { Total, Details: Object.fromEntries(Details) };
}
