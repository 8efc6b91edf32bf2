import type { ConferenceItem } from "./dialogRows.ts";

export type DialogsTab = "channels" | "privates";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Handled by the dialogs panel. Its events from the dialog models are declared there. */
  interface PageEvents {
    /**
     * Selects the dialog ("UIN-12", "UID-3"), and opens it if it isn't visible or `reopen` is set. Also opens pages
     * such as "Kanban".
     */
    selectDialog(id: string, reopen?: boolean): void;
    unselectAllDialogs(): void;

    /** Returns the partner of the first private dialog, or 0 if there is none. */
    getFirstDialog(): number;
    getChannelsList(): ConferenceItem[];
    /** `id` is that of a row, such as "dUID-3". */
    isConfOpen(id: string, take: (isOpen: boolean) => void): void;
    updateDialogInfo(uin: number, fields: { DisplayName?: string }): void;

    /** Shows one of the lists. */
    setActiveTab(tab: DialogsTab): void;
    /** Returns the list with unread messages. */
    getDefaultDialogTab(): DialogsTab;

    /** Ends dragging people from the list. */
    disableContactsDD(): void;
    clearNotificationBlink(): void;
    clearAllDialogsMessages(): void;
    clearAllConfMessages(): void;
    /** There is a new notice on the board. */
    receiveBBS(): void;
    updateAvailabilityChanged(update: { available: boolean }): void;
  }

  /** Handled by the update page and the notice board. */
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
