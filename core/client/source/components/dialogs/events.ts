import type { ConferenceItem } from "./dialogRows.ts";

export type DialogsTab = "channels" | "privates";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the dialogs panel; what the models of the dialogs send it stands with them. */
  interface PageEvents {
    /**
     * Marks the dialog ("UIN-12", "UID-3"), and opens it when it is not in view or when `reopen` asks for it. A page such as
     * "Kanban" is opened too.
     */
    selectDialog(id: string, reopen?: boolean): void;
    unselectAllDialogs(): void;

    /** The partner of the first private dialog; 0 when there is none. */
    getFirstDialog(): number;
    getChannelsList(): ConferenceItem[];
    /** Asked with "dUID-3". */
    isConfOpen(id: string, take: (isOpen: boolean) => void): void;
    updateDialogInfo(uin: number, fields: { DisplayName?: string }): void;

    /** Brings one of the lists forward. */
    setActiveTab(tab: DialogsTab): void;
    /** The list in which something waits. */
    getDefaultDialogTab(): DialogsTab;

    /** People can no longer be dragged from the list. */
    disableContactsDD(): void;
    clearNotificationBlink(): void;
    clearAllDialogsMessages(): void;
    clearAllConfMessages(): void;
    /** There is news on the bulletin board. */
    receiveBBS(): void;
    updateAvailabilityChanged(update: { available: boolean }): void;
  }

  /** Answered by the update page and the bulletin board, which take them to their own code. */
  interface PageEvents {
    getUpdateAvailable(): boolean;
    startUpdateFromChat(): void;
    refreshBBS(): void;
  }
}

declare module "../main/rootMembers.ts" {
  interface UserActions {
    openUserPrivate?(uin: number): void;
  }
}
