import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { MessageFrame, OvFramesList } from "../ovFramesList.ts";
import type { Notice, ScrollFrame } from "./records.ts";

/** Draws the messages of every dialog into its frame. */
export interface OvMessageRender {
  /** The conversation view sets both before the first message arrives. */
  framesList: OvFramesList | undefined;
  scrollDown: ScrollFrame | undefined;
  /** While the history view is open, messages of history go into its frames. */
  setHistoryContext(frames: OvFramesList): void;

  /** Draws a message, or does what it says: an edit, a deletion, a reaction. */
  chatMessage(message: ChatMessageRecord): void;
  /** Draws a notice of the client's own. */
  customMessage(notice: Notice): void;
  /** Tells the user of a message by sound and a notification of the system, as the settings have it. */
  showNotify(show: boolean, text: string, title: string, isConference: boolean, id: number, noBlink?: boolean): void;

  removeMsgList(frame: MessageFrame, indexes: number[]): void;
  /** Whether anyone but the user has written in the frame. */
  checkAnyMessage(frame: MessageFrame): boolean;
  /** The sixteen reactions in the order of the picker, as hexadecimal code points. */
  getReactionCodes(): readonly string[];

  /** Forgets what waits to be drawn in a frame that was emptied. */
  clearFrameState(frameId: string): void;
  /** Whether the grouping setting has changed since the frame was grouped, and the grouping itself. */
  needsRegroup(frameId: string): boolean;
  regroupFrame(frameId: string): void;
}
