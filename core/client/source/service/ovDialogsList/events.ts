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

/** What the dialogs panel counts: a message that arrived, or a mark that moved. */
export interface CounterUpdate extends PrivatePreview {
  /** A conference; without it the private dialog of `UINFrom`, else `UIN`, or of `UINTo` for an own message. */
  UID?: number;
  UINFrom?: number;
  UINTo?: number;
  UIN?: number;
  Nick?: string;
  onlineState?: number;
  /** Both together give the number of unread messages. */
  IDMsgLast?: number;
  IDMsgRead?: number;
}

/** A member was put out of a conference by a moderator. */
export interface Kick {
  UID: number;
  UIN: number;
  ModerDisplayName?: string | undefined;
  UserDisplayName?: string;
  Idx?: number;
  dtUTC?: string;
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the models of the dialogs. A question about a dialog that is not held gets null, nothing or 0. */
  interface PageEvents {
    // Private dialogs
    OpenPrivate(uin: number, opened?: OpenedCallback): void;
    /** Brings the dialog into the list, not into view. */
    AddPrivate(uin: number): void;
    /** The server has granted a private dialog. */
    OpenPrivateRequest(grant: ServerMessages[typeof CMD.sc_grant_private_access]): void;
    OnPrivateMessage(message: ChatMessageRecord): void;
    /** Closes the dialog for good: the server takes it off the user's list too. `unasked`: the user may not know. */
    removeDialogFromList(uin: number, unasked?: boolean): void;
    loadPrivateDialogsList(done?: () => void): void;
    setPrivatDialogsIdx(index: number): void;
    clearPrivatesOnReconnect(): void;
    getQuickUserInfo(uin: number, take: (dialog: PrivateDialog | null) => void): void;
    /** The profile as of the given change number, from memory when that is still right. */
    getUserProfile(uin: number, changeId: number | undefined, take: (profile: UserProfile) => void): void;
    /** A partner tells something else of himself than before. */
    profileChanged(uin: number): void;
    /** Other profile fields are wanted from now on. */
    invalidateProfilesFields(): void;
    getActiveProcess(uin: number): void;
    getMyMessagesState(uin: number): OwnMarks | undefined;

    // Conferences
    /** Shows the conference, or joins it first. */
    OpenConf(uid: number, password?: string): void;
    leaveConf(uid: number): void;
    OnConfMessage(message: ChatMessageRecord): void;
    addNewConfData(conference: ConferenceRecord & { UID: number }): void;
    /** Members who joined; with `replace`, all of them. */
    confUserList(uid: number, users: (UserRecord | undefined)[], uins: number[], replace?: boolean): void;
    confLeaveUser(who: { UID: number; UINS: number[] }): void;
    /** Quiet: the user himself was removed, and is not told. */
    confKickUser(kick: Kick, quiet?: boolean): void;
    confUpdateUserInfo(user: UserRecord): void;
    clearConfOnReconnect(): void;
    getConfUsersList(uid: number, take: (members: ConferenceMember[]) => void): void;
    getUserConfCount(uid: number): number;
    /** Without a number, of the open conference. */
    getConfMediaStatus(uid?: number): Partial<MediaStatus>;
    /** A voice or video conference has begun or ended in it. */
    conf_status_change(status: MediaStatus & { Data?: unknown }): void;
    hasConf(uid: number, take: (isHeld: boolean) => void): void;

    // Messages
    /** Loads the next older page of a dialog. */
    getHistoryMsgRange(id: number, type: DialogType): void;
    /** Pages of history that nobody waits for. */
    drawHistoryMessages(history: ServerMessages[typeof CMD.sc_sync_private_history]): void;
    onConfHistory(history: ServerMessages[typeof CMD.sc_channel_history_messages]): void;
    /** Calls back once no history of the dialog is waited for: what was missed is here by then. */
    afterHistory(id: number, type: DialogType, done: () => void): void;
    /** Takes the messages out of the window, all but the newest `keep`. With `clearWindow` they stay away. */
    clearPrivHistory(uin: number, keep?: number, clearWindow?: boolean): void;
    clearConfHistory(uid: number, keep?: number, clearWindow?: boolean): void;
    /** Nobody has looked at the dialog ("UIN-12") for long: its messages are loaded anew when somebody does. */
    forgetMessages(dialog: string): void;
    /** The lowest index held of a private dialog, or the newest one of any dialog. */
    getFirstLastMsg(id: number, first?: boolean, type?: DialogType): number;
    getPrivatHistoryMsg(uin: number, index: number): ChatMessageRecord | null;
    getConfHistoryMsg(uid: number, index: number): ChatMessageRecord | null;
    /** Somebody reads a message that its dialog doesn't show, and may answer to it. */
    messageFound(id: number, message: ChatMessageRecord): void;
    on_private_read_notify(mark: PrivateMark): void;
    on_private_got_notify(mark: PrivateMark): void;
    on_conf_read(mark: { UID: number; ID: number }): void;
    getForwardTargets(take: (targets: ForwardTargets) => void): void;

    // People
    /** -1 for who is offline or unknown. */
    getUserState(uin: number, take?: (state: number) => void): number;
    loadUserStatuses(): void;
    changeUserState(change: { UIN: number; State?: number }): void;
    /** The user has another presence from now on. The server learns it from whoever says so here. */
    changeOwnState(state: number): void;
    onlineOfflineUsers(changes: StateChanges): void;
    getIgnoreList(take?: (list: Record<string, IgnoredUser>) => void): void;
    getUserIgnoreInfo(uin: number, take: (ignored: IgnoredUser | null) => void): void;
    loadHistoryDialogsList(): void;
    /** With whom the user has talked, by number. */
    getHistoryDialogs(): Record<string, HistoryDialog>;
    historyRemoveUser(uin: number): void;
  }

  /** Sent by the models; the units that answer them take them to their own code. */
  interface PageEvents {
    // Dialogs panel
    addOrUpdatePrivateDialog(dialog: PrivateDialog): void;
    removePrivateFromDialogs(uin: number, unasked?: boolean): void;
    sortDialogsList(): void;
    addOrUpdateConfDialogs(conference: Conference): void;
    removeConfFromDialogs(uid: number, unasked: boolean): void;
    updateChUserCount(uid: number, online: number): void;
    updateConfPreview(uid: number, preview: ConferencePreview): void;
    /** `isCounted`: the update does not raise the number of unread messages. */
    updateCounter(update: CounterUpdate, isCounted?: boolean): void;

    // Every view that shows people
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
