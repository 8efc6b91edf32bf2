/** What the models of the dialogs tell other units. These are copies: whoever changes one changes nothing here. */
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";

/** How far the partner has received and read the own messages. */
export interface OwnMarks {
  IDMyMsgGot: number;
  IDMyMsgRead: number;
}

/** What a list shows of a dialog's newest message. */
export interface PrivatePreview {
  MsgType?: MessageType;
  /** The beginning of the text. */
  MsgCut?: string;
  /** Its author; 0 when unknown. */
  Speaker?: number;
  /** UTC in what the server lists, local time in what arrived since. */
  dt?: string;
}

export interface PrivateDialog extends PrivatePreview {
  UIN: number;
  DisplayName: string;
  Nick?: string;
  /** Checksum of the picture, 0 without one. */
  Avatar?: number;
  Sex?: number;
  /** Version of the partner's profile. */
  ChangeID: number;
  onlineState: number;
  /** The newest message; how far this user has received and read the dialog. */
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
  /** The media conference inside it: whether there is one, its kind, who started it, and what came with it. */
  State: number;
  Type?: number | undefined;
  Invoker?: number;
  Data?: unknown;
  /** The newest message; how far this user has received and read the conference. The first two are -1 without a connection. */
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

/** The voice or video conference inside a text conference. */
export interface MediaStatus {
  UID: number;
  /** 0 without one. */
  State: number;
  /** One of `mediaConf`. */
  Type?: number | undefined;
  Invoker?: number | undefined;
}

/** The fields of a user's profile by their upper-case names, and the picture as the server sends it. */
export type UserProfile = Record<string, unknown> & { DISPLAYNAME?: string; Photo?: { CRC32: number; Foto: string } };

export interface IgnoredUser {
  UIN: string;
  DisplayName: string;
  /** What of him is ignored: names of `ignores`. */
  Ignores: string;
}

/** Online states by user number; who is missing is offline. No copy, since everybody is in it: it goes on changing. */
export type StateMap = ReadonlyMap<number, number>;

/** A partner of earlier dialogs. */
export interface HistoryDialog {
  UIN: number;
  DisplayName: string;
  /** Local time. */
  dtLastMessage: string;
}

/** Where a message can be forwarded to. */
export interface ForwardTargets {
  privates: { UIN: number; Name: string; state: number }[];
  confs: { UID: number; Name: string; Type: number }[];
}

/** The window in which a partner works just now. */
export interface ActiveWindow {
  UINFrom: number;
  AppName: string;
  Caption: string;
}

/** What is to happen once a private dialog is open. */
export interface OpenedCallback {
  (): void;
  /** Of several callbacks with the same tag only the last counts. */
  replaceTag?: string;
  /** Milliseconds since 1970, after which nobody wants it any more. */
  expiresAt?: number;
}
