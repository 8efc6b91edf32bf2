/**
 * Readers for the content of `Msg`, by message type. Most bodies are JSON written by other clients or the server. The
 * readers convert each field to the expected type, so that the code that draws messages can rely on it.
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

/** Some types have JSON only in the first line. */
const inFirstLine =
  <T>(read: Reader<T>): Reader<T> =>
  (source) =>
    read(typeof source === "string" ? source.split("\r\n", 1)[0] : source);

/** A file on the server: FILE_NEW, IMAGE_NEW, EXCEL_NEW, AUDIO and VIDEO. */
export type FileMessageBody = Body<typeof readFileBody>;
export const readFileBody = inFirstLine(
  bodyOf({
    Hash: hash,
    /** The name as sent, possibly with folders. */
    FileName: name,
    UTCWriteTime: text,
    /** In bytes. */
    Size: amount,
    /** "640x480", or "-". */
    Resolution: text,
    /** The caption, or a copied table as text. */
    Desc: text,
    /** Length of audio or video in seconds, 0 if unknown. */
    Duration: amount,
    RemoveAfterListening: flag,
  }),
);

/** Older format of images: IMAGE and CLIPBOARD_EXCEL, and sometimes their successors IMAGE_NEW and EXCEL_NEW. */
export function readImageLines(message: string): FileMessageBody {
  const [key, FileName = "", UTCWriteTime = "", , Resolution = ""] = message.split("\r\n");
  return { ...noFile, Hash: hash(key), FileName, UTCWriteTime, Resolution };
}
/** Older format of files: FILE. */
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
  /** `Path` is the folder of the file. Files that could not be sent are listed too. */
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
    /** A PNG image in base64, and its size. */
    Thumbnail: text,
    ThumbnailWidth: number,
    ThumbnailHeight: number,
    URLHash: text,
  }),
);

/** REPLY. The quoted message can have any type. */
export type ReplyBody = Body<typeof readReply>;
export const readReply = bodyOf({
  Original: bodyOf({ UIN: number, Msg: text, Idx: number, MsgType: number, dtUTC: text }),
  Reply: bodyOf({ Msg: text, MsgType: number }),
});

export const readSourceCode = bodyOf({ Msg: text, Lang: text });

/**
 * MULTILANG: texts by language ("EN"), and in `Default` the language to use if the user's own is missing. Returns the
 * user's text.
 */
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
      /** Zero-based. */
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

/** BARCODE: its data, and sometimes its image, a PNG in base64. */
export const readBarcode = inFirstLine(bodyOf({ Format: text, Data: text, Body: text }));

/** MEDIA_CALL: how a call ended. */
export type MediaCallBody = Body<typeof readMediaCall>;
export const readMediaCall = bodyOf({
  UINFrom: number,
  UINTo: number,
  /** In seconds. Negative if the call was not answered. */
  Duration: number,
  State: number,
  /** 0 for voice, 1 for video, other values for screen sharing. */
  Type: number,
  ErrorNum: number,
  ErrorDesc: name,
});
/** The `ErrorDesc` of a call that ended because the two clients never connected. */
export const noConnection = "initFailTime";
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

/** `What` is one of `ForumNotify`, `Path` is the path of the post in the forum. */
export const readForumNotify = bodyOf({ What: number, DisplayName: name, Topic: name, Path: text });

/** PRIVATE_REDIRECT: the user (`UIN`) whom `UINFrom` has redirected to `UINTo`. */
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

/** TEXT_MODIFY and ADM_DELETE_MESSAGE. `Type` is 0 for all users, 1 for the author's own clients only. */
export const readTextModify = bodyOf({ Idx: number, Type: number, MsgNew: text });
export const readDeletion = bodyOf({ Idx: number, Type: number });

/** REACTION: the number of the message and its reactions, which replace all earlier ones. */
export const readReaction = bodyOf({ Idx: number, Reactions: readReactions });

/** Reads the reactions of a message record or of a REACTION message. */
export function readReactions(source: unknown): Reactions {
  const record = readRecord(source);
  const Total = Array.isArray(record?.Total) ? record.Total.map(text) : [];
  const Details = Object.entries(readRecord(record?.Details) ?? {}).map(([uin, code]) => [uin, text(code)]);
  return { Total, Details: Object.fromEntries(Details) };
}
