import { CMD } from "../../../modules/cmd/cmd.ts";
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { ConferenceEntry } from "./conference.ts";
import { isHistoryEnabled } from "./historySetting.ts";
import { MessageCache } from "./messageCache.ts";
import { previewOf } from "./messageFields.ts";
import type { OVConferenceList } from "./ovConferenceList.ts";
import type { RouteMessage } from "./ovPrivatesList.ts";
import type { TimelineCallbacks } from "./timeline.ts";

type ConferenceHistory = ServerMessages[typeof CMD.sc_sync_conf_history];

const { ADM_DELETE_MESSAGE, BEEP, CONF_TURN_OUT, PRIVATE_REDIRECT, REACTION } = CMD.msgType;
/** Types that don't count as unread, and those that no list shows as the newest message. */
const uncounted = new Set<MessageType>([ADM_DELETE_MESSAGE, PRIVATE_REDIRECT, BEEP]);
const unlisted = new Set<MessageType>([REACTION, PRIVATE_REDIRECT, BEEP]);

export interface ConferenceMessages {
  /** A message arrived. */
  take(message: ChatMessageRecord): void;
  /** A page of history arrived. */
  takePage(history: ConferenceHistory): void;
  door(uid: number): TimelineCallbacks;
  /** The conference comes into view, with so many messages unread: what is missing is fetched. */
  catchUp(conference: ConferenceEntry, unread: number): void;
  loadOlder(uid: number): void;
  /** The user has left the conference. */
  forget(uid: number): void;
  getHistoryMsg(uid: number, index: number): ChatMessageRecord | null;
  keepFound(uid: number, message: ChatMessageRecord): void;
}

/** The messages of conferences: what arrives, and what the server's history brings. */
export function conferenceMessages(list: OVConferenceList, route: RouteMessage): ConferenceMessages {
  const { root } = list;
  const seen = new MessageCache();

  function take(message: ChatMessageRecord): void {
    list.get(message.UID)?.messages.receive(message);
  }

  /** The next message of a conference. */
  function receive(conference: ConferenceEntry, message: ChatMessageRecord): void {
    const { info } = conference;
    const author = authorName(conference, message);
    if (author === undefined) {
      list.addMessage(info.UID, message.Idx, false);
      return;
    }
    complete(info.UID, message, author);
    const isOwn = ovService.IM(message.UIN);
    const isRead = message.Idx <= info.IDMsgRead;
    if (isRead) message.noNotify = true;
    // What the login counted may have waited here for messages before it.
    const isCounted = message.Idx <= info.ConvID;
    if (!isOwn && !isRead && !uncounted.has(message.MsgType)) root.$broadcast("updateCounter", [message, isCounted]);
    remember(info.UID, message);
    route(message);
    if (!unlisted.has(message.MsgType)) {
      const preview = {
        LastMsgType: message.MsgType,
        LastMsgCutText: previewOf(message),
        LastSpeaker: message.UIN ?? 0,
      };
      Object.assign(info, preview);
      root.$broadcast("updateConfPreview", [info.UID, preview]);
    }
  }

  function authorName({ info, members }: ConferenceEntry, { UIN }: ChatMessageRecord): string | undefined {
    if (UIN === undefined) {
      console.warn(`__getUser: can't find user: "${UIN}" in conf UID: ${info.UID}`);
      return undefined;
    }
    return members.get(UIN)?.DisplayName || nameOf(UIN);
  }

  function nameOf(uin: number | undefined): string {
    return root.$broadcast("getUserSmallInfo", [uin ?? 0])?.DisplayName || "noName";
  }

  function complete(uid: number, message: ChatMessageRecord, author: string): void {
    Object.assign(message, { UID: uid, Nick: author });
  }

  const withTime = (message: ChatMessageRecord): ChatMessageRecord => {
    return { ...message, dtUTC: message.dtUTC ?? ovService.utcTime(message.dt, true) };
  };

  function remember(uid: number, message: ChatMessageRecord): void {
    seen.keep(uid, withTime(message));
  }

  /** A message of a page, as if it had been sent to this client. */
  function place({ info }: ConferenceEntry, message: ChatMessageRecord, missed: boolean, keepScroll: boolean): void {
    complete(info.UID, message, nameOf(message.UIN));
    // Who was turned out meanwhile may be back: the members that the server names now are right.
    const isPast = !missed || message.MsgType === CONF_TURN_OUT;
    Object.assign(message, { History: isPast, noScrollDown: keepScroll });
    // Whoever was told how many there are needs no notice of each, unless he has the conference open.
    if (missed && (message.Idx <= info.IDMsgRead || !list.isCurrent(info.UID))) message.noNotify = true;
    remember(info.UID, message);
    route(message);
  }

  function takePage({ UID, Data }: ConferenceHistory): void {
    const conference = list.get(UID);
    if (conference) conference.messages.take(Data ?? []);
    else root.$broadcast("syncHistoryDone", [`UID-${UID}`]);
  }

  function door(uid: number): TimelineCallbacks {
    const withConference = (act: (conference: ConferenceEntry) => void) => {
      const conference = list.get(uid);
      if (conference) act(conference);
    };
    // A failure does not say whose it is.
    const answer = (history: ConferenceHistory) =>
      history.UID === undefined ? list.get(uid)?.messages.take(undefined) : takePage(history);
    const askRange = (range: string) =>
      root.SendCMDToServer([CMD.cs_sync_conf_history, ovConst.SessionID, uid, range, answer]);
    return {
      overlaps: false,
      isShown: () => list.isCurrent(uid),
      askRange,
      askNewest(count) {
        const newest = list.getLastMsgIdx(uid);
        askRange(`${Math.max(newest - count, 1)}-${Math.max(newest, 1)}`);
      },
      receive: (message) => withConference((conference) => receive(conference, message)),
      place: (message, missed, keepScroll) =>
        withConference((conference) => place(conference, message, missed, keepScroll)),
      hide: (index) => list.addMessage(uid, index, false),
      remove(indexes, all) {
        seen.release(uid, indexes);
        root.$broadcast("clearConfMessages", [uid, indexes, all]);
      },
      answered: (hasCome) => root.$broadcast("syncHistoryDone", [`UID-${uid}`, hasCome]),
    };
  }

  return {
    take,
    takePage,
    door,
    catchUp({ info, messages }, unread) {
      messages.catchUp(info.ConvID);
      messages.show(isHistoryEnabled("UID"), unread);
    },
    loadOlder(uid) {
      const messages = isHistoryEnabled("UID") ? list.get(uid)?.messages : undefined;
      if (messages) messages.loadOlder(true);
      else root.$broadcast("syncHistoryDone", [`UID-${uid}`]);
    },
    forget: (uid) => seen.release(uid),
    getHistoryMsg: (uid, index) => seen.get(uid, index),
    keepFound: (uid, message) => seen.keepFound(uid, withTime(message)),
  };
}
