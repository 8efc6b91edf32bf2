/** Records that the models of the dialogs pass to other units, as copies. */
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";

/** How far the partner has received and read the user's messages. */
export interface OwnMarks {
  IDMyMsgGot: number;
  IDMyMsgRead: number;
}

/** The preview of the newest message in the list of dialogs. */
export interface PrivatePreview {
  MsgType?: MessageType;
  /** The beginning of the text. */
  MsgCut?: string;
  /** The author, or 0 if unknown. */
  Speaker?: number;
  /** UTC in the server's list, local time in new messages. */
  dt?: string;
}

export interface PrivateDialog extends PrivatePreview {
  UIN: number;
  DisplayName: string;
  Nick?: string;
  /** The checksum of the picture, or 0 without one. */
  Avatar?: number;
  Sex?: number;
  /** The version of the partner's profile. */
  ChangeID: number;
  onlineState: number;
  /** The newest index, and how far the user has received and read the dialog. */
  IDMsgLast: number;
  IDMsgGot: number;
  IDMsgRead: number;
  myMsg: OwnMarks;
}

export interface ConferencePreview {
  LastMsgType?: MessageType | -1;
  LastMsgCutText?: string;
  LastSpeaker?: number;
}

export interface Conference extends ConferencePreview {
  UID: number;
  ConfName: string;
  ConfTopic: string;
  /** One of `confType`. */
  ConfType: number;
  /** The media conference in it: whether there is one, its type, who started it, and additional data. */
  State: number;
  Type?: number | undefined;
  Invoker?: number;
  Data?: unknown;
  /**
   * The newest index, and how far the user has received and read the conference. The first two are -1 without a
   * connection.
   */
  ConvID: number;
  IDMsgGot: number;
  IDMsgRead: number;
  dtUTCLastMsg?: string;
  onlineCount: number;
}

export interface ConferenceMember {
  UIN: number;
  /** The user number as text. */
  id: string;
  DisplayName: string;
  Avatar?: number;
  Sex?: number;
  ChangeID?: number;
  TeamLead?: boolean;
  onlineState?: number;
}

/** The audio or video conference in a text conference. */
export interface MediaStatus {
  UID: number;
  /** 0 if there is none. */
  State: number;
  /** One of `mediaConf`. */
  Type?: number | undefined;
  Invoker?: number | undefined;
}

/** The fields of a user's profile, with names in upper case, and the picture as the server sends it. */
export type UserProfile = Record<string, unknown> & { DISPLAYNAME?: string; Photo?: { CRC32: number; Foto: string } };

export interface IgnoredUser {
  UIN: string;
  DisplayName: string;
  /** What is ignored: names of `ignores`. */
  Ignores: string;
}

/**
 * Online states by user number. Missing users are offline. A live map, because a copy of thousands of users would be
 * slow.
 */
export type StateMap = ReadonlyMap<number, number>;

/** A former partner of a private dialog. */
export interface HistoryDialog {
  UIN: number;
  DisplayName: string;
  /** Local time. */
  dtLastMessage: string;
}

/** The dialogs that a message can be forwarded to. */
export interface ForwardTargets {
  privates: { UIN: number; Name: string; state: number }[];
  confs: { UID: number; Name: string; Type: number }[];
}

/** The window that the partner is working in. */
export interface ActiveWindow {
  UINFrom: number;
  AppName: string;
  Caption: string;
}

/** Called once a private dialog has been opened. */
export interface OpenedCallback {
  (): void;
  /** Replaces an earlier callback with the same tag. */
  replaceTag?: string;
  /** When the callback expires, in milliseconds since 1970. */
  expiresAt?: number;
}
