import type { CMD } from "../../../modules/cmd/cmd.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { DialogType } from "../dialogIds.ts";
import type { ConferenceRecord, PrivateMark } from "../serverMessages/dialogs.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { StateChanges, UserRecord } from "../serverMessages/people.ts";
import type {
  ActiveWindow,
  Conference,
  ConferenceMember,
  ConferencePreview,
  ForwardTargets,
  HistoryDialog,
  IgnoredUser,
  MediaStatus,
  OpenedCallback,
  OwnMarks,
  PrivateDialog,
  PrivatePreview,
  StateMap,
  UserProfile,
} from "./records.ts";

/** A new message or a moved read mark, for the unread counters of the dialogs panel. */
export interface CounterUpdate extends PrivatePreview {
  /** Set for a conference. Otherwise the partner is `UINFrom` or `UIN`, and `UINTo` for a message of the user's own. */
  UID?: number;
  UINFrom?: number;
  UINTo?: number;
  UIN?: number;
  Nick?: string;
  onlineState?: number;
  /** The number of unread messages is the difference of these two. */
  IDMsgLast?: number;
  IDMsgRead?: number;
}

/** A moderator has removed a member from a conference. */
export interface Kick {
  UID: number;
  UIN: number;
  ModerDisplayName?: string | undefined;
  UserDisplayName?: string;
  Idx?: number;
  dtUTC?: string;
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Events that the models of the dialogs handle. For an unknown dialog they return null, undefined or 0. */
  interface PageEvents {
    // Private dialogs
    OpenPrivate(uin: number, opened?: OpenedCallback): void;
    /** Adds the dialog to the list without opening it. */
    AddPrivate(uin: number): void;
    /** The server has granted a private dialog. */
    OpenPrivateRequest(grant: ServerMessages[typeof CMD.sc_grant_private_access]): void;
    OnPrivateMessage(message: ChatMessageRecord): void;
    /** Closes the dialog, also in the server's list. `unasked`: the user didn't close it, and may not know. */
    removeDialogFromList(uin: number, unasked?: boolean): void;
    loadPrivateDialogsList(done?: () => void): void;
    setPrivatDialogsIdx(index: number): void;
    clearPrivatesOnReconnect(): void;
    getQuickUserInfo(uin: number, take: (dialog: PrivateDialog | null) => void): void;
    /** Passes the profile of the given version to `take`, from the cache if that is up to date. */
    getUserProfile(uin: number, changeId: number | undefined, take: (profile: UserProfile) => void): void;
    /** The profile of a partner has changed. */
    profileChanged(uin: number): void;
    /** Called when the list of requested profile fields has changed. */
    invalidateProfilesFields(): void;
    getActiveProcess(uin: number): void;
    getMyMessagesState(uin: number): OwnMarks | undefined;

    // Conferences
    /** Opens the conference, after joining it if necessary. */
    OpenConf(uid: number, password?: string): void;
    leaveConf(uid: number): void;
    OnConfMessage(message: ChatMessageRecord): void;
    addNewConfData(conference: ConferenceRecord & { UID: number }): void;
    /** Adds members. With `replace`, the list is complete. */
    confUserList(uid: number, users: (UserRecord | undefined)[], uins: number[], replace?: boolean): void;
    confLeaveUser(who: { UID: number; UINS: number[] }): void;
    /** `quiet`: the user was removed, and gets no message about it. */
    confKickUser(kick: Kick, quiet?: boolean): void;
    confUpdateUserInfo(user: UserRecord): void;
    clearConfOnReconnect(): void;
    getConfUsersList(uid: number, take: (members: ConferenceMember[]) => void): void;
    getUserConfCount(uid: number): number;
    /** Without a number, the status of the open conference. */
    getConfMediaStatus(uid?: number): Partial<MediaStatus>;
    /** An audio or video conference has started or ended in it. */
    conf_status_change(status: MediaStatus & { Data?: unknown }): void;
    hasConf(uid: number, take: (isHeld: boolean) => void): void;

    // Messages
    /** Loads the next older page of a dialog. */
    getHistoryMsgRange(id: number, type: DialogType): void;
    /** History that arrived without a pending request. */
    drawHistoryMessages(history: ServerMessages[typeof CMD.sc_sync_private_history]): void;
    onConfHistory(history: ServerMessages[typeof CMD.sc_channel_history_messages]): void;
    /**
     * Removes all but the newest `keep` messages from the window. With `clearWindow` they don't return when the dialog
     * is opened again.
     */
    clearPrivHistory(uin: number, keep?: number, clearWindow?: boolean): void;
    clearConfHistory(uid: number, keep?: number, clearWindow?: boolean): void;
    /**
     * Frees the messages of a dialog ("UIN-12") that hasn't been open for long. They are reloaded when it is opened.
     */
    forgetMessages(dialog: string): void;
    /** With `first`, the lowest loaded index of a private dialog. Otherwise the newest index of any dialog. */
    getFirstLastMsg(id: number, first?: boolean, type?: DialogType): number;
    getPrivatHistoryMsg(uin: number, index: number): ChatMessageRecord | null;
    getConfHistoryMsg(uid: number, index: number): ChatMessageRecord | null;
    /** The user reads a message outside its dialog, such as a search result, and may reply to it. */
    messageFound(id: number, message: ChatMessageRecord): void;
    on_private_read_notify(mark: PrivateMark): void;
    on_private_got_notify(mark: PrivateMark): void;
    on_conf_read(mark: { UID: number; ID: number }): void;
    getForwardTargets(take: (targets: ForwardTargets) => void): void;

    // People
    /** -1 for users who are offline or unknown. */
    getUserState(uin: number, take?: (state: number) => void): number;
    loadUserStatuses(): void;
    changeUserState(change: { UIN: number; State?: number }): void;
    /** The user's own presence has changed. The caller informs the server. */
    changeOwnState(state: number): void;
    onlineOfflineUsers(changes: StateChanges): void;
    getIgnoreList(take?: (list: Record<string, IgnoredUser>) => void): void;
    getUserIgnoreInfo(uin: number, take: (ignored: IgnoredUser | null) => void): void;
    loadHistoryDialogsList(): void;
    /** Former partners of private dialogs, by number. */
    getHistoryDialogs(): Record<string, HistoryDialog>;
    historyRemoveUser(uin: number): void;
  }

  /** Events that the models raise. */
  interface PageEvents {
    // Dialogs panel
    addOrUpdatePrivateDialog(dialog: PrivateDialog): void;
    removePrivateFromDialogs(uin: number, unasked?: boolean): void;
    sortDialogsList(): void;
    addOrUpdateConfDialogs(conference: Conference): void;
    removeConfFromDialogs(uid: number, unasked: boolean): void;
    updateChUserCount(uid: number, online: number): void;
    updateConfPreview(uid: number, preview: ConferencePreview): void;
    /** With `isCounted`, the number of unread messages doesn't increase. */
    updateCounter(update: CounterUpdate, isCounted?: boolean): void;

    // All views that show people
    changeStateForUser(uin: number, state: number): void;
    allUsersOnlineStatusesChanged(states: StateMap): void;

    // Members of the open conference, the partner's card, and the list of earlier dialogs
    addUserToConf(members: ConferenceMember[]): void;
    removeUserFromConf(uin: string): void;
    updateUserActiveProcess(uin: number, active: ActiveWindow): void;
    dListFillHistory(dialogs: Record<string, HistoryDialog>): void;
    dListAddOrModifyUser(dialog: HistoryDialog): void;
    dListHistoryRemoveUser(uin: number): void;
  }
}
