import type { DialogType } from "../../service/dialogIds.ts";
import type { MediaStatus } from "../../service/ovDialogsList/records.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Events for the conversation view. The message renderer handles those about the contents of a frame. */
  interface PageEvents {
    /** Shows the current dialog. */
    fillChatFrame(title: string, topic: string, media?: MediaStatus): void;
    /** Removes the messages of a closed dialog. */
    removeFrameChat(type: DialogType, id: number): void;
    /** Sets the number of dialogs with unread messages. */
    setUniBadge(count: number): void;
    /**
     * A request for the history of a dialog ("UIN-12") is done, or wasn't necessary. `hasResponse`: whether the server
     * has responded.
     */
    syncHistoryDone(dialogId: string, hasResponse?: boolean): void;
    /** Scrolls to the end of the dialog, now or when it is opened. */
    showNewest(dialogId: string): void;
    /** The user's partner, or a member of the conference, is typing. */
    onTypingNotify(who: { UIN: number; UID?: number }): void;
    /** Focuses the field in which messages are written, if the conversation is visible. */
    focusToEnterChat(caret?: number): void;
  }
}
