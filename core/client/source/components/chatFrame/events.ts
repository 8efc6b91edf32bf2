import type { DialogType } from "../../service/dialogIds.ts";
import type { MediaStatus } from "../../service/ovDialogsList/records.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the conversation view. What a frame shows, the message renderer answers itself. */
  interface PageEvents {
    /** Opens the dialog that is the current one. */
    fillChatFrame(title: string, topic: string, media?: MediaStatus): void;
    /** The messages of a dialog that was closed go with it. True when the user was writing there. */
    removeFrameChat(type: DialogType, id: number): boolean;
    /** How many dialogs have unread messages. */
    setUniBadge(count: number): void;
    /** A page of history has arrived, or there is none, for a dialog such as "UIN-12". */
    syncHistoryDone(dialogId: string, hasCome?: boolean): void;
    /** Something new stands at the end of the dialog: that comes into view, now or when the dialog is opened. */
    showNewest(dialogId: string): void;
    /** Somebody writes to the user, or to the conference. */
    onTypingNotify(who: { UIN: number; UID?: number }): void;
    focusToEnterChat(caret?: number): void;
  }
}
