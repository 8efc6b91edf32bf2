/** What the message renderer takes beside chat messages, and what it tells other units. */
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OvFramesList } from "../ovFramesList.ts";

/**
 * Brings the end of a frame into view if its reader is there. When older messages come in above, the renderer itself
 * keeps what is being read in place.
 */
export type ScrollFrame = (frameId: string, how?: { smooth?: boolean }) => void;

/** A line of the client's own in a conversation: in that of `UID`, else in that of `UIN`. */
export interface Notice {
  UIN?: number;
  UID?: number;
  /** The text; `Msg` stands in for it. */
  Text?: string;
  Msg?: string;
  MsgType?: MessageType;
  Idx?: number;
  dt?: string;
  dtUTC?: string;
  /** The user has come online; of these only the newest is in view, for a while. */
  inOnline?: boolean;
  noBlink?: boolean;
  noNotify?: boolean;
  History?: boolean;

  /** From the server: `Place` (1 private, 2 conference) and `ID` name the dialog, which is opened. */
  isTechMsg?: boolean;
  Place?: number;
  ID?: number;
  StayOnTop?: unknown;

  /** Files that were received or sent directly: SHOW_RECEIVED_FILES, SHOW_UPLOADED_FILES. */
  FilesList?: { filePath?: string; fileName?: string; size: number }[];
  Count?: number;
  Size?: number;
  Path?: string | string[];
}

/** A message that was drawn, changed or is about to be removed; the texts that plugins may work on. */
export interface RenderedMessage {
  state: "new" | "edited" | "removed";
  /** The dialog. */
  frame: string;
  msgIdx: number;
  msgType: number;
  uin: number;
  own: boolean;
  history: boolean;
  node?: Element;
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the renderer. */
  interface PageEvents {
    /** A message that its dialog has not seen before. */
    addChatMessage(message: ChatMessageRecord): void;
    addCustomMSG(notice: Notice): void;
    /** While the search in the history is open, messages of history go into its frames, one by one. */
    setHistoryContext(frames: OvFramesList): void;
    historyMessage(message: ChatMessageRecord): void;
    /** A sound and a notification of the system; the last two name the dialog that it opens. */
    showNotifyMessage(show: boolean, text: string, title: string, isConference: boolean, id?: number): void;
    /** Takes messages out of a dialog's frame; with `all` the frame is emptied. */
    clearPrivateMessages(uin: number, indexes: number[], all: boolean): void;
    clearConfMessages(uid: number, indexes: number[], all: boolean): void;
    /** The partner has received the own messages up to the index. */
    mark_private_got_notify(uin: number, index: number): void;
    /** The marks of the own messages came from the server: `getMyMessagesState` has them. */
    updateMessagesState(uin: number): void;
  }

  /** Sent by the renderer to units whose code does not declare them yet. */
  interface PageEvents {
    /** The record of a call that has ended. */
    mediaCallMessage(message: ChatMessageRecord): void;
    "pluginClient.messageRendered"(message: RenderedMessage): void;
  }
}
