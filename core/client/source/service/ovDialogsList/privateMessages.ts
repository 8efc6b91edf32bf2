import { CMD } from "../../../modules/cmd/cmd.ts";
import { readMediaCall } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { type ChatMessageRecord, partnerOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { MessageCache } from "./messageCache.ts";
import { previewOf } from "./messageFields.ts";
import type { OVPrivatesList, RouteMessage } from "./ovPrivatesList.ts";
import { copyOf, dialogFields, type PrivateEntry, userFields } from "./privateDialog.ts";
import type { PrivatePreview } from "./records.ts";
import type { TimelineCallbacks } from "./timeline.ts";

type DialogChanged = (uin: number, listIndex?: number) => void;

type PrivateHistory = ServerMessages[typeof CMD.sc_sync_private_history];

export interface PrivateMessages {
  onMessage(message: ChatMessageRecord): void;
  /** Called when the dialog has been created. Adds the messages that were waiting for it. */
  release(uin: number): void;
  onHistory(history: PrivateHistory): void;
  timelineCallbacks(uin: number): TimelineCallbacks;
  /** Called when the dialog is closed. */
  forget(uin: number): void;
  getHistoryMsg(uin: number, index: number): ChatMessageRecord | null;
  keepFound(uin: number, message: ChatMessageRecord): void;
  /** Sets the listener for new messages. It also gets the version of the server's list if the message carried one. */
  onChange(listener: DialogChanged): void;
}

/** How long a message of the user's own may still arrive after its dialog was closed. */
const lateMessageMs = 20_000;

/** Handles the incoming messages and the history of private dialogs. */
export function privateMessages(list: OVPrivatesList, route: RouteMessage): PrivateMessages {
  const { root } = list;
  const cache = new MessageCache();
  /** Messages from people without a dialog, while the user directory looks them up. */
  const waitingMessages = new Map<number, ChatMessageRecord[]>();
  /** Until when messages to a closed dialog may still arrive. */
  const closedUntil = new Map<number, number>();
  let notifyChange: DialogChanged = () => {};

  function onMessage(received: ChatMessageRecord): void {
    const message = withParticipants(received);
    if (!message) return;
    const partner = partnerOf(message);
    const dialog = list.get(partner);
    if (dialog) {
      dialog.messages.receive(message);
    } else if (ovService.IM(message.UINFrom) && performance.now() < (closedUntil.get(partner) ?? 0)) {
      // Sent just before the dialog was closed. It is only cached, so that it does not reopen the dialog.
      cacheMessage(partner, message);
    } else if (waitingMessages.has(partner)) {
      waitingMessages.get(partner)?.push(message);
    } else {
      startDialog(partner, message);
    }
  }

  function cacheMessage(partner: number, message: ChatMessageRecord): void {
    cache.keep(partner, { UIN: message.UINFrom, ...message });
  }

  /** Called for each new message, in order. */
  function addNew(dialog: PrivateEntry, message: ChatMessageRecord): void {
    const { info } = dialog;
    const isOwn = ovService.IM(message.UINFrom);
    const state = isOwn ? message.StateTo : message.StateFrom;
    const preview = { ...previewFields(message), ...(state === undefined ? {} : { onlineState: state }) };
    cacheMessage(info.UIN, message);
    // The loaded list may already include this message.
    const isCounted = message.Idx <= info.IDMsgLast;
    root.$broadcast("updateCounter", [{ ...message, ...preview, Nick: info.DisplayName }, isCounted]);
    Object.assign(info, preview);
    deliver(dialog, message);
    notifyChange(info.UIN);
    // The user has answered this call, so its record counts as read.
    const isAnsweredCall =
      message.MsgType === CMD.msgType.MEDIA_CALL && Number(readMediaCall(message.Msg)?.Duration) >= 0;
    if (isAnsweredCall && info.IDMsgRead === message.Idx - 1) list.readToEnd(info.UIN);
  }

  function deliver(dialog: PrivateEntry, message: ChatMessageRecord): void {
    const { info } = dialog;
    message.Nick = ovService.IM(message.UINFrom) ? ovConst.UserInfo.Nick : info.DisplayName;
    route(message);
    if (!message.History) list.historyDialogs.addOrUpdateUser(info, message.dt);
  }

  /**
   * Called for the first message of a new dialog, which the user may also have written on another computer. More may
   * arrive before the partner's name is known.
   */
  function startDialog(partner: number, first: ChatMessageRecord): void {
    waitingMessages.set(partner, [first]);
    const onUser = (user?: UserRecord) => {
      const message = list.hasPrivate(partner) ? undefined : waitingMessages.get(partner)?.shift();
      if (message) createDialog(partner, message, user);
    };
    root.$broadcast("getInfoByUserUINs", [partner, ([user]) => onUser(user)]);
  }

  function createDialog(partner: number, message: ChatMessageRecord, user?: UserRecord): void {
    const { Idx } = message;
    const preview = previewFields(message);
    const isOwn = ovService.IM(message.UINFrom);
    // The partner's first message still has to be acknowledged.
    const acknowledged = isOwn ? Idx : Idx - 1;
    list.merge({
      ...dialogFields(isOwn ? { State: message.StateTo } : { Nick: message.Nick, State: message.StateFrom }),
      ...userFields(user),
      ...preview,
      UIN: partner,
      IDMsgLast: Idx,
      IDMsgGot: acknowledged,
      IDMsgRead: acknowledged,
    });
    const dialog = list.get(partner) as PrivateEntry;
    cacheMessage(partner, message);
    // The new entry already counts the message.
    root.$broadcast("updateCounter", [{ ...message, ...preview, Nick: dialog.info.DisplayName }, true]);
    deliver(dialog, message);
    notifyChange(partner, message.DlgIdx);
    release(partner);
  }

  function release(partner: number): void {
    const waiting = waitingMessages.get(partner) ?? [];
    waitingMessages.delete(partner);
    for (const message of waiting) list.get(partner)?.messages.receive(message);
  }

  function onHistory({ UINWith, Data }: PrivateHistory): void {
    const dialog = list.get(UINWith);
    if (dialog) dialog.messages.take(Data ?? []);
    else root.$broadcast("syncHistoryDone", [`UIN-${UINWith}`]);
  }

  /** Adds a message of the history. */
  function addHistory(dialog: PrivateEntry, message: ChatMessageRecord, missed: boolean, keepScroll: boolean): void {
    const { UserInfo } = ovConst;
    const { info } = dialog;
    const { UIN, ...rest } = message;
    const author = message.UINFrom ?? UIN ?? 0;
    const { Sex, onlineState } = ovService.IM(author) ? UserInfo : info;
    const complete: ChatMessageRecord = {
      ...rest,
      UINFrom: author,
      UINTo: ovService.IM(author) ? info.UIN : UserInfo.UIN,
      dtUTC: message.dt,
      StateFrom: onlineState,
      ...(Sex === undefined ? {} : { Sex }),
      History: !missed,
      noNotify: !missed,
      noScrollDown: keepScroll,
      noUpdateCounter: true,
    };
    // Edits and reactions don't change the preview in the list. A dialog that was just opened again has no preview, so
    // it gets the newest message of the page.
    const isNewest = !isOfKind(message.MsgType, "change") && (message.Idx >= info.IDMsgLast || !info.dt);
    cacheMessage(info.UIN, complete);
    deliver(dialog, complete);
    if (!isNewest) return;
    Object.assign(info, previewFields(complete));
    root.$broadcast("addOrUpdatePrivateDialog", [copyOf(info)]);
  }

  function timelineCallbacks(uin: number): TimelineCallbacks {
    const withDialog = (run: (dialog: PrivateEntry) => void) => {
      const dialog = list.get(uin);
      if (dialog) run(dialog);
    };
    // A refusal doesn't name the dialog.
    const onResponse = (history: PrivateHistory) =>
      history.UINWith === undefined ? list.get(uin)?.messages.take(undefined) : onHistory(history);
    return {
      overlaps: true,
      isShown: () => list.isCurrent(uin),
      requestRange: (range) =>
        root.SendCMDToServer([CMD.cs_sync_private_history, ovConst.SessionID, uin, range, onResponse]),
      requestNewest: (count) =>
        root.SendCMDToServer([CMD.cs_sync_private_history_last, ovConst.SessionID, uin, count, onResponse]),
      receive: (message) => withDialog((dialog) => addNew(dialog, message)),
      place: (message, missed, keepScroll) => withDialog((dialog) => addHistory(dialog, message, missed, keepScroll)),
      hide: (index) => list.addMessage(uin, index, false),
      remove(indexes, all) {
        cache.release(uin, indexes);
        root.$broadcast("clearPrivateMessages", [uin, indexes, all]);
      },
      answered: (hasResponse) => root.$broadcast("syncHistoryDone", [`UIN-${uin}`, hasResponse]),
    };
  }

  return {
    onMessage,
    release,
    onHistory,
    timelineCallbacks,
    forget(uin) {
      cache.release(uin);
      closedUntil.set(uin, performance.now() + lateMessageMs);
    },
    getHistoryMsg: (uin, index) => cache.get(uin, index),
    keepFound: (uin, message) => cache.keepFound(uin, message),
    onChange(listener) {
      notifyChange = listener;
    },
  };
}

function previewFields(message: ChatMessageRecord): PrivatePreview {
  const { MsgType, UINFrom, dt } = message;
  return { MsgType, MsgCut: previewOf(message), Speaker: UINFrom ?? 0, dt };
}

/** Fills in the author and the recipient. Older records have the author in `UIN`. */
function withParticipants({ UIN, ...message }: ChatMessageRecord): ChatMessageRecord | undefined {
  const { UINFrom = UIN, dt } = message;
  // Messages to the user may leave out the recipient.
  const UINTo = message.UINTo ?? (ovService.IM(UINFrom) ? undefined : ovConst.UserInfo.UIN);
  if (UINFrom !== undefined && UINTo !== undefined) return { ...message, UINFrom, UINTo, dtUTC: dt };
  console.warn(`A private message between ${UINFrom} and ${UINTo} is left out`);
  return undefined;
}
