import type { Conference } from "../../service/ovDialogsList/records.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the dialogs panel; what the models of the dialogs send it stands with them. */
  interface PageEvents {
    /**
     * Marks the dialog ("UIN-12", "UID-3") and opens it when it is not the open one. A page such as "Kanban" is chosen among
     * the tools.
     */
    selectDialog(id: string, reopen?: boolean): void;
    unselectAllDialogs(): void;
    /** User numbers of the private dialogs as they are listed. */
    getUserSequence(take: (uins: number[]) => void): void;
    /** The first of them; 0 when there is none. */
    getFirstDialog(): number;
    getChannelsList(): ConferenceItem[];
    /** Asked with "dUID-3". */
    isConfOpen(id: string, take: (isOpen: boolean) => void): void;
    focusChannels(): void;
    focusPrivates(): void;
    setActiveTab(tab: DialogsTab): void;
    getDefaultDialogTab(): DialogsTab;
    updateDialogInfo(uin: number, fields: { DisplayName?: string }): void;
    /** Private dialogs can no longer be dragged into the list of a new conference. */
    disableContactsDD(): void;
    /** Everything is to be taken as seen: the tray icon stops blinking. */
    clearNotificationBlink(): void;
    clearAllDialogsMessages(): void;
    clearAllConfMessages(): void;
    receiveBBS(): void;
  }
}

export type DialogsTab = "channels" | "privates";

/** A conference as the panel lists it. */
export interface ConferenceItem
  extends Pick<Conference, "UID" | "State" | "LastMsgType" | "LastMsgCutText" | "LastSpeaker"> {
  id: string;
  Name: string;
  Badge: number;
  /** UTC. */
  dtLastMsg: string;
  /** Members who are online. */
  userCount: number;
}
