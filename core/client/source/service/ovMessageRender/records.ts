/** The records and events of the message renderer. */
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OvFramesList } from "../ovFramesList.ts";

/**
 * Scrolls a frame to its end, unless the user has scrolled up. When older messages are added above, the renderer itself
 * keeps the scroll position.
 */
export type ScrollFrame = (frameId: string, how?: { smooth?: boolean }) => void;

/** A notice of the client's own, in the conference `UID` or else in the dialog with `UIN`. */
export interface Notice {
  UIN?: number;
  UID?: number;
  /** The text. `Msg` is used if it is missing. */
  Text?: string;
  Msg?: string;
  MsgType?: MessageType;
  Idx?: number;
  dt?: string;
  dtUTC?: string;
  /** An "is online" notice. Only the latest of each user is shown, for a while. */
  inOnline?: boolean;
  noBlink?: boolean;
  noNotify?: boolean;
  History?: boolean;

  /**
   * A notice of the server's technicians. `Place` (1 private, 2 conference) and `ID` name the dialog, which is opened
   * or offered.
   */
  isTechMsg?: boolean;
  Place?: number;
  ID?: number;
  StayOnTop?: unknown;

  /** For SHOW_RECEIVED_FILES and SHOW_UPLOADED_FILES: the files of a direct transfer. */
  FilesList?: { filePath?: string; fileName?: string; size: number }[];
  Count?: number;
  Size?: number;
  Path?: string | string[];
}

/**
 * Tells plugins of a message that was drawn, edited or is about to be removed. Only for types that plugins may read.
 */
export interface RenderedMessage {
  state: "new" | "edited" | "removed";
  /** The id of the dialog. */
  frame: string;
  msgIdx: number;
  msgType: number;
  uin: number;
  own: boolean;
  history: boolean;
  node?: Element;
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Handled by the renderer. */
  interface PageEvents {
    /** A message that is new to its dialog. */
    addChatMessage(message: ChatMessageRecord): void;
    addCustomMSG(notice: Notice): void;
    /** Sets the frames of the history search. While it is open, the messages that it finds are drawn there. */
    setHistoryContext(frames: OvFramesList): void;
    historyMessage(message: ChatMessageRecord): void;
    /**
     * Plays a sound and shows a system notification. `isConference` and `id` name the dialog that a click on it opens.
     */
    showNotifyMessage(show: boolean, text: string, title: string, isConference: boolean, id?: number): void;
    /** Removes messages from the frame of a dialog. `all` empties the frame. */
    clearPrivateMessages(uin: number, indexes: number[], all: boolean): void;
    clearConfMessages(uid: number, indexes: number[], all: boolean): void;
    /** The partner has received the user's messages up to the index. */
    mark_private_got_notify(uin: number, index: number): void;
    /** The delivery marks of a dialog have arrived from the server. `getMyMessagesState` returns them. */
    updateMessagesState(uin: number): void;
  }

  /** Sent by the renderer to units that don't declare them yet. */
  interface PageEvents {
    /** The record of a call that has ended. */
    mediaCallMessage(message: ChatMessageRecord): void;
    "pluginClient.messageRendered"(message: RenderedMessage): void;
  }
}
