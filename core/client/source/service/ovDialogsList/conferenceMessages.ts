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
/** Types that don't count as unread, and types that never appear as the preview in the list of dialogs. */
const typesNotCounted = new Set<MessageType>([ADM_DELETE_MESSAGE, PRIVATE_REDIRECT, BEEP]);
const typesWithoutPreview = new Set<MessageType>([REACTION, PRIVATE_REDIRECT, BEEP]);

export interface ConferenceMessages {
  onMessage(message: ChatMessageRecord): void;
  onHistory(history: ConferenceHistory): void;
  timelineCallbacks(uid: number): TimelineCallbacks;
  /** Called when the conference is opened. Fetches the missing messages. */
  catchUp(conference: ConferenceEntry, unread: number): void;
  loadOlder(uid: number): void;
  /** Called when the user has left the conference. */
  forget(uid: number): void;
  getHistoryMsg(uid: number, index: number): ChatMessageRecord | null;
  keepFound(uid: number, message: ChatMessageRecord): void;
}

/** Handles the incoming messages and the history of conferences. */
export function conferenceMessages(list: OVConferenceList, route: RouteMessage): ConferenceMessages {
  const { root } = list;
  const cache = new MessageCache();

  function onMessage(message: ChatMessageRecord): void {
    list.get(message.UID)?.messages.receive(message);
  }

  /** Called for each new message, in order. */
  function addNew(conference: ConferenceEntry, message: ChatMessageRecord): void {
    const { info } = conference;
    const author = authorName(conference, message);
    if (author === undefined) {
      list.addMessage(info.UID, message.Idx, false);
      return;
    }
    Object.assign(message, { UID: info.UID, Nick: author });
    const isOwn = ovService.IM(message.UIN);
    const isRead = message.Idx <= info.IDMsgRead;
    if (isRead) message.noNotify = true;
    // The login may already have counted a message that had to wait for earlier ones.
    const isCounted = message.Idx <= info.ConvID;
    if (!isOwn && !isRead && !typesNotCounted.has(message.MsgType))
      root.$broadcast("updateCounter", [message, isCounted]);
    cache.keep(info.UID, withTime(message));
    route(message);
    const preview = { LastMsgType: message.MsgType, LastMsgCutText: previewOf(message), LastSpeaker: message.UIN ?? 0 };
    // Includes reactions, so that `LastSpeaker` shows whether the newest message is the user's own.
    Object.assign(info, preview);
    if (!typesWithoutPreview.has(message.MsgType)) root.$broadcast("updateConfPreview", [info.UID, preview]);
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

  const withTime = (message: ChatMessageRecord): ChatMessageRecord => {
    return { ...message, dtUTC: message.dtUTC ?? ovService.utcTime(message.dt, true) };
  };

  /** Adds a message of the history. */
  function addHistory(
    { info }: ConferenceEntry,
    message: ChatMessageRecord,
    missed: boolean,
    keepScroll: boolean,
  ): void {
    // A removed member may have rejoined. As history, the removal doesn't change the current list of members.
    const isPast = !missed || message.MsgType === CONF_TURN_OUT;
    Object.assign(message, { UID: info.UID, Nick: nameOf(message.UIN), History: isPast, noScrollDown: keepScroll });
    // Missed messages are announced with their number. Only in the open conference does each get a notice.
    if (missed && (message.Idx <= info.IDMsgRead || !list.isCurrent(info.UID))) message.noNotify = true;
    cache.keep(info.UID, withTime(message));
    route(message);
  }

  function onHistory({ UID, Data }: ConferenceHistory): void {
    const conference = list.get(UID);
    if (conference) conference.messages.take(Data ?? []);
    else root.$broadcast("syncHistoryDone", [`UID-${UID}`]);
  }

  function timelineCallbacks(uid: number): TimelineCallbacks {
    const withConference = (run: (conference: ConferenceEntry) => void) => {
      const conference = list.get(uid);
      if (conference) run(conference);
    };
    // A refusal doesn't name the conference.
    const onResponse = (history: ConferenceHistory) =>
      history.UID === undefined ? list.get(uid)?.messages.take(undefined) : onHistory(history);
    const requestRange = (range: string) =>
      root.SendCMDToServer([CMD.cs_sync_conf_history, ovConst.SessionID, uid, range, onResponse]);
    return {
      overlaps: false,
      isShown: () => list.isCurrent(uid),
      requestRange,
      requestNewest(count) {
        const newest = list.getLastMsgIdx(uid);
        requestRange(`${Math.max(newest - count, 1)}-${Math.max(newest, 1)}`);
      },
      receive: (message) => withConference((conference) => addNew(conference, message)),
      place: (message, missed, keepScroll) =>
        withConference((conference) => addHistory(conference, message, missed, keepScroll)),
      hide: (index) => list.addMessage(uid, index, false),
      remove(indexes, all) {
        cache.release(uid, indexes);
        root.$broadcast("clearConfMessages", [uid, indexes, all]);
      },
      answered: (hasResponse) => root.$broadcast("syncHistoryDone", [`UID-${uid}`, hasResponse]),
    };
  }

  return {
    onMessage,
    onHistory,
    timelineCallbacks,
    catchUp({ info, messages }, unread) {
      messages.catchUp(info.ConvID);
      messages.show(isHistoryEnabled("UID"), unread);
    },
    loadOlder(uid) {
      const messages = isHistoryEnabled("UID") ? list.get(uid)?.messages : undefined;
      if (messages) messages.loadOlder(true);
      else root.$broadcast("syncHistoryDone", [`UID-${uid}`]);
    },
    forget: (uid) => cache.release(uid),
    getHistoryMsg: (uid, index) => cache.get(uid, index),
    keepFound: (uid, message) => cache.keepFound(uid, withTime(message)),
  };
}
