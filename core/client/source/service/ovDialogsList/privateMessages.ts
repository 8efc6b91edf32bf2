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
  /** A message arrived. */
  take(message: ChatMessageRecord): void;
  /** There is a dialog now: messages that waited for it are taken. */
  release(uin: number): void;
  /** A page of history arrived. */
  takePage(history: PrivateHistory): void;
  door(uin: number): TimelineCallbacks;
  /** The dialog is closed. */
  forget(uin: number): void;
  getHistoryMsg(uin: number, index: number): ChatMessageRecord | null;
  keepFound(uin: number, message: ChatMessageRecord): void;
  /** Whom to tell in which dialog a message came: with the version of the server's list, when the message brought it. */
  onChange(changed: DialogChanged): void;
}

/** A message that was sent comes back sooner. */
const longestWay = 20_000;

/** The messages of private dialogs: what arrives, and what the server's history brings. */
export function privateMessages(list: OVPrivatesList, route: RouteMessage): PrivateMessages {
  const { root } = list;
  const seen = new MessageCache();
  /** Messages of people without a dialog, while the user directory looks them up. */
  const newcomers = new Map<number, ChatMessageRecord[]>();
  /** Until when the messages of a dialog that the user has closed may still be under way. */
  const closed = new Map<number, number>();
  let changed: DialogChanged = () => {};

  function take(received: ChatMessageRecord): void {
    const message = addressed(received);
    if (!message) return;
    const partner = partnerOf(message);
    const dialog = list.get(partner);
    if (dialog) {
      dialog.messages.receive(message);
    } else if (ovService.IM(message.UINFrom) && performance.now() < (closed.get(partner) ?? 0)) {
      // Written just before the dialog was closed: it shows when the dialog is opened again.
      remember(partner, message);
    } else if (newcomers.has(partner)) {
      newcomers.get(partner)?.push(message);
    } else {
      meet(partner, message);
    }
  }

  function remember(partner: number, message: ChatMessageRecord): void {
    seen.keep(partner, { UIN: message.UINFrom, ...message });
  }

  /** The next message of a dialog. */
  function receive(dialog: PrivateEntry, message: ChatMessageRecord): void {
    const { info } = dialog;
    const isOwn = ovService.IM(message.UINFrom);
    const state = isOwn ? message.StateTo : message.StateFrom;
    const preview = { ...previewFields(message), ...(state === undefined ? {} : { onlineState: state }) };
    remember(info.UIN, message);
    // The list that was loaded may have counted it.
    const isCounted = message.Idx <= info.IDMsgLast;
    root.$broadcast("updateCounter", [{ ...message, ...preview, Nick: info.DisplayName }, isCounted]);
    Object.assign(info, preview);
    deliver(dialog, message);
    changed(info.UIN);
    // Whoever has taken the call knows of it.
    const wasTaken = message.MsgType === CMD.msgType.MEDIA_CALL && Number(readMediaCall(message.Msg)?.Duration) >= 0;
    if (wasTaken && info.IDMsgRead === message.Idx - 1) list.readToEnd(info.UIN);
  }

  function deliver(dialog: PrivateEntry, message: ChatMessageRecord): void {
    const { info } = dialog;
    message.Nick = ovService.IM(message.UINFrom) ? ovConst.UserInfo.Nick : info.DisplayName;
    route(message);
    if (!message.History) list.historyDialogs.addOrUpdateUser(info, message.dt);
  }

  /**
   * Somebody writes for the first time, or the user writes to him at another computer. More may follow before it is known
   * who he is.
   */
  function meet(partner: number, first: ChatMessageRecord): void {
    newcomers.set(partner, [first]);
    const welcome = (user?: UserRecord) => {
      const message = list.hasPrivate(partner) ? undefined : newcomers.get(partner)?.shift();
      if (message) begin(partner, message, user);
    };
    root.$broadcast("getInfoByUserUINs", [partner, ([user]) => welcome(user)]);
  }

  function begin(partner: number, message: ChatMessageRecord, user?: UserRecord): void {
    const { Idx } = message;
    const preview = previewFields(message);
    const isOwn = ovService.IM(message.UINFrom);
    // His first message is still to be told as received.
    const marked = isOwn ? Idx : Idx - 1;
    list.merge({
      ...dialogFields(isOwn ? { State: message.StateTo } : { Nick: message.Nick, State: message.StateFrom }),
      ...userFields(user),
      ...preview,
      UIN: partner,
      IDMsgLast: Idx,
      IDMsgGot: marked,
      IDMsgRead: marked,
    });
    const dialog = list.get(partner) as PrivateEntry;
    remember(partner, message);
    // The new entry has counted the message already.
    root.$broadcast("updateCounter", [{ ...message, ...preview, Nick: dialog.info.DisplayName }, true]);
    deliver(dialog, message);
    changed(partner, message.DlgIdx);
    release(partner);
  }

  function release(partner: number): void {
    const waiting = newcomers.get(partner) ?? [];
    newcomers.delete(partner);
    for (const message of waiting) list.get(partner)?.messages.receive(message);
  }

  function takePage({ UINWith, Data }: PrivateHistory): void {
    const dialog = list.get(UINWith);
    if (dialog) dialog.messages.take(Data ?? []);
    else root.$broadcast("syncHistoryDone", [`UIN-${UINWith}`]);
  }

  /** A message of a page, as if it had been sent to this client. */
  function place(dialog: PrivateEntry, message: ChatMessageRecord, missed: boolean, keepScroll: boolean): void {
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
    // Where the dialog ends with a change of another message, the list shows what it showed: in a dialog that was just
    // opened again that is nothing, and the newest message of the page fills it.
    const isNewest = !isOfKind(message.MsgType, "change") && (message.Idx >= info.IDMsgLast || !info.dt);
    remember(info.UIN, complete);
    deliver(dialog, complete);
    if (!isNewest) return;
    Object.assign(info, previewFields(complete));
    root.$broadcast("addOrUpdatePrivateDialog", [copyOf(info)]);
  }

  function door(uin: number): TimelineCallbacks {
    const withDialog = (act: (dialog: PrivateEntry) => void) => {
      const dialog = list.get(uin);
      if (dialog) act(dialog);
    };
    // A failure does not say whose it is.
    const answer = (history: PrivateHistory) =>
      history.UINWith === undefined ? list.get(uin)?.messages.take(undefined) : takePage(history);
    return {
      overlaps: true,
      isShown: () => list.isCurrent(uin),
      askRange: (range) => root.SendCMDToServer([CMD.cs_sync_private_history, ovConst.SessionID, uin, range, answer]),
      askNewest: (count) =>
        root.SendCMDToServer([CMD.cs_sync_private_history_last, ovConst.SessionID, uin, count, answer]),
      receive: (message) => withDialog((dialog) => receive(dialog, message)),
      place: (message, missed, keepScroll) => withDialog((dialog) => place(dialog, message, missed, keepScroll)),
      hide: (index) => list.addMessage(uin, index, false),
      remove(indexes, all) {
        seen.release(uin, indexes);
        root.$broadcast("clearPrivateMessages", [uin, indexes, all]);
      },
      answered: (hasCome) => root.$broadcast("syncHistoryDone", [`UIN-${uin}`, hasCome]),
    };
  }

  return {
    take,
    release,
    takePage,
    door,
    forget(uin) {
      seen.release(uin);
      closed.set(uin, performance.now() + longestWay);
    },
    getHistoryMsg: (uin, index) => seen.get(uin, index),
    keepFound: (uin, message) => seen.keepFound(uin, message),
    onChange(listener) {
      changed = listener;
    },
  };
}

function previewFields(message: ChatMessageRecord): PrivatePreview {
  const { MsgType, UINFrom, dt } = message;
  return { MsgType, MsgCut: previewOf(message), Speaker: UINFrom ?? 0, dt };
}

/** The author of older records stands in `UIN`. Both times become local. */
function addressed({ UIN, ...message }: ChatMessageRecord): ChatMessageRecord | undefined {
  const { UINFrom = UIN, dt } = message;
  // What others write to the user may not name him.
  const UINTo = message.UINTo ?? (ovService.IM(UINFrom) ? undefined : ovConst.UserInfo.UIN);
  if (UINFrom !== undefined && UINTo !== undefined) return { ...message, UINFrom, UINTo, dtUTC: dt };
  console.warn(`A private message between ${UINFrom} and ${UINTo} is left out`);
  return undefined;
}
