import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { awaitResult, cancelResultWait, isAwaiting } from "../../ui/keyboardFocus.ts";
import { toSingleLine } from "../../ui/markup.ts";
import { askConfirmation } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import { sendReliably } from "../reliableSend.ts";
import type { ConferenceRecord } from "../serverMessages/dialogs.ts";
import { openOrOffer } from "../userAttention.ts";
import { type ConferenceEntry, conferenceFields, newConference } from "./conference.ts";
import { type ConferenceMessages, conferenceMessages } from "./conferenceMessages.ts";
import { DialogStore } from "./dialogStore.ts";
import type { RouteMessage } from "./ovPrivatesList.ts";
import type { Conference, ForwardTargets, MediaStatus } from "./records.ts";
import { Timeline } from "./timeline.ts";

/** The text conferences that the user has joined, with their read marks. */
export class OVConferenceList extends DialogStore<ConferenceEntry> {
  readonly messages: ConferenceMessages;
  /** The conference to open once the user has joined it. */
  #joining: number | undefined;
  /**
   * Conferences that the user is leaving. They stay listed until the server confirms, and it refuses a second request.
   */
  readonly #leaving = new Set<ConferenceEntry>();

  constructor(root: RootScope, route: RouteMessage) {
    super(root, "UID");
    this.messages = conferenceMessages(this, route);
  }

  protected newest({ ConvID }: Conference): number {
    return ConvID;
  }

  sendReadMark({ UID, IDMsgRead }: Conference): void {
    this.mark(UID);
    this.root.SendCMDToServer([CMD.cs_conf_read_message, ovConst.SessionID, UID, IDMsgRead]);
  }

  hasConf(uid: number): boolean {
    return this.dialogs.has(uid);
  }

  getConfName(uid: number | undefined): string {
    return this.get(uid)?.info.ConfName ?? "";
  }

  getActiveConfs(): ForwardTargets["confs"] {
    return this.all().map(({ info }) => ({ UID: info.UID, Name: info.ConfName, Type: info.ConfType }));
  }

  /** Records a message as loaded. Returns whether it is the newest. */
  addMessage(uid: number, index: number, read: boolean): boolean {
    const conference = this.get(uid);
    if (!conference) return false;
    conference.messages.add(index);
    const { info } = conference;
    if (info.ConvID >= index) return false;
    info.ConvID = index;
    info.IDMsgGot = index;
    if (read) info.IDMsgRead = index;
    return true;
  }

  getLastMsgIdx(uid: number): number {
    return this.get(uid)?.info.ConvID ?? 0;
  }

  /**
   * Returns true once if the server has no read mark yet. Without one, it would take the unread messages for read at
   * the next start.
   */
  mark(uid: number): boolean {
    const conference = this.get(uid);
    if (!conference || conference.isMarked) return false;
    conference.isMarked = true;
    return true;
  }

  /** The mark may come from another client, and arrive before the message itself. */
  setMsgRead(uid: number, index: number): void {
    this.mark(uid);
    const info = this.get(uid)?.info;
    if (!info) return;
    info.IDMsgRead = Math.max(info.IDMsgRead, index);
    info.ConvID = Math.max(info.ConvID, index);
    info.IDMsgGot = Math.max(info.IDMsgGot, index);
  }

  /** Called for each conference that the user joins, and for all joined ones at every login. */
  addConf(source: ConferenceRecord & { UID: number }): void {
    const { UID, State, Type, Invoker, Data } = source;
    const fields = conferenceFields(source);
    const held = this.get(UID);
    const hadMedia = Boolean(held?.info.State);
    const conference = held ?? this.#addEntry(newConference({ ...fields, UID }));
    const { info } = conference;
    const wasRead = info.IDMsgRead;
    Object.assign(info, fields);
    info.IDMsgRead = Math.min(Math.max(info.IDMsgRead, wasRead), info.ConvID);
    conference.isConfirmed = true;
    conference.isMarked ||= fields.IDMsgRead !== undefined;
    if (held?.messages.wasLonger(fields.ConvID)) held.messages.forget();
    // A media conference may have started or ended while the connection was lost.
    if (held && (hadMedia || State)) this.root.$broadcast("conf_status_change", [{ UID, State, Type, Invoker, Data }]);
    // Also sent if the server has no such mark yet. Without one, messages that arrive while the user is offline would
    // count as read at the next login.
    if (info.ConvID > 0 && (fields.IDMsgGot ?? 0) < info.ConvID) {
      info.IDMsgGot = info.ConvID;
      this.root.SendCMDToServer([CMD.cs_conf_got_message, ovConst.SessionID, UID, info.ConvID]);
    }
    const unread = info.ConvID - info.IDMsgRead;
    // The last read mark may have been lost with the connection. Without any, the unread messages would count as read at
    // the next start, because they have been received.
    if ((held || unread > 0) && (fields.IDMsgRead ?? 0) < info.IDMsgRead) this.sendReadMark(info);
    this.root.$broadcast("addOrUpdateConfDialogs", [{ ...info }]);
    if (unread > 0) {
      const message = `${text("conf.unread", info.ConfName)}${unread}`;
      this.root.$broadcast("showNotifyMessage", [true, message, "", true, UID]);
    } else if (held && info.IDMsgRead > wasRead) {
      // The messages were read on another computer in the meantime.
      tellHost(CMD.ce_hide_notify, `UID-${UID}`);
    }
    this.#openIfWanted(conference, source.OpenNow);
  }

  /** Opens the conference if the user is waiting for it, and refreshes it if it is open already. */
  #openIfWanted(conference: ConferenceEntry, isWanted?: boolean): void {
    const { UID, ConvID, IDMsgRead } = conference.info;
    if (UID === this.#joining) {
      this.#joining = undefined;
      // If the user has moved on in the meantime, the conference is only listed.
      if (isAwaiting()) {
        this.#select(UID);
        return;
      }
    }
    const isLoggingIn = this.root.skipInitialDialogOpen && !ovConst.UserInfo.hasInvite;
    // If the user is waiting for a conference that they have created, the response to that opens it.
    const opensNow = isWanted || (this.dialogs.size === 1 && !isLoggingIn && !isAwaiting());
    // Leaves a page that covers the conversation open.
    if (this.isCurrent(UID)) this.messages.catchUp(conference, ConvID - IDMsgRead);
    else if (opensNow && this.root.GetChatType() !== "BBS") {
      const cardText = text("news.conference", conference.info.ConfName);
      openOrOffer(this.root, { kind: "dialog", target: `UID-${UID}`, text: cardText, open: () => this.#select(UID) });
    }
  }

  #addEntry(info: Conference): ConferenceEntry {
    const conference = {
      info,
      messages: new Timeline(this.messages.timelineCallbacks(info.UID)),
      members: new Map(),
      isConfirmed: true,
      isMarked: false,
    };
    this.dialogs.set(info.UID, conference);
    return conference;
  }

  #select(uid: number): void {
    this.root.$broadcast("selectDialog", [`UID-${uid}`]);
  }

  /** Opens the conference, after joining it if necessary. */
  showConf(uid: number, password = ""): void {
    const conference = this.get(uid);
    if (!conference) {
      this.#joining = uid;
      awaitResult();
      const { lockInterface, SessionID } = ovConst;
      this.root.SendCMDToServer([lockInterface, CMD.cs_join_txt_channel, SessionID, uid, password]);
      return;
    }
    const { info } = conference;
    const { UID, ConfName, ConfTopic, ConvID } = info;
    // Read before the conference is opened, which marks it as read.
    const unread = ConvID - info.IDMsgRead;
    this.root.SetConf(UID);
    this.root.$broadcast("setChatViewAndTools", [
      {
        frame: "ChatFrame",
        params: `UID-${UID}`,
        tool: "ConfUserList",
        fillArgs: [ConfName, ConfTopic, this.mediaStatus(conference)],
      },
    ]);
    if (ConvID <= 0) return;
    this.messages.catchUp(conference, unread);
    info.IDMsgGot = ConvID;
  }

  /**
   * Called when the server refuses something, which may be a pending request. A conference that the user is added to
   * later must not open by itself.
   */
  forgetPendingRequests(): void {
    cancelResultWait();
    this.#joining = undefined;
    this.#leaving.clear();
  }

  mediaStatus({ info }: ConferenceEntry): MediaStatus {
    return { UID: info.UID, State: info.State, Type: info.Type, Invoker: info.Invoker };
  }

  /** Without a number, returns the status of the open conference. */
  getConfMediaStatus(uid?: number): Partial<MediaStatus> {
    const open = this.root.GetChatType() === "UID" ? this.root.GetChatID() : undefined;
    const conference = this.get(uid ?? open);
    return conference ? this.mediaStatus(conference) : {};
  }

  setMediaStatus({ UID, State, Type, Invoker, Data }: MediaStatus & { Data?: unknown }): void {
    const info = this.get(UID)?.info;
    if (!info) return;
    Object.assign(info, { State, Type, Invoker, Data });
  }

  /** Asks for confirmation, because a hidden conference is hard to find again. */
  async leaveConf(uid: number): Promise<void> {
    if (!this.hasConf(uid)) return;
    const message = `${text("conf.leave")} "${toSingleLine(this.getConfName(uid))}"?`;
    const isConfirmed = await askConfirmation({
      message,
      confirm: text("yes"),
      cancel: text("no"),
      danger: true,
    });
    if (!isConfirmed) return;
    // The next dialog opens when the server has confirmed. It is the result of the user's action, and so takes the
    // focus.
    if (this.isCurrent(uid)) awaitResult();
    sendReliably(this.root, () => {
      const conference = this.get(uid);
      // After a reconnect the user may already have left.
      if (!conference || this.#leaving.has(conference)) return;
      this.#leaving.add(conference);
      this.root.SendCMDToServer([CMD.cs_leave_txt_channel, ovConst.SessionID, uid]);
    });
  }

  /** Called when the user is no longer in the conference. */
  drop(conference: ConferenceEntry): void {
    const { info, messages } = conference;
    messages.restart();
    this.messages.forget(info.UID);
    this.dialogs.delete(info.UID);
    this.root.$broadcast("removeConfFromDialogs", [info.UID, !this.#leaving.has(conference)]);
  }

  /**
   * Called when the connection is lost. The next login lists every conference again; messages and read marks are kept.
   */
  clearUserList(): void {
    this.forgetPendingRequests();
    for (const conference of this.dialogs.values()) {
      conference.messages.restart(conference.info.IDMsgGot);
      conference.members.clear();
      conference.isConfirmed = false;
      Object.assign(conference.info, {
        IDMsgGot: -1,
        ConvID: -1,
        dtUTCLastMsg: ovConst.neverDate,
        LastSpeaker: -1,
        LastMsgCutText: "",
        LastMsgType: -1,
      } satisfies Partial<Conference>);
    }
  }

  /** Called after a login. Conferences that the server hasn't listed were closed, or the user was removed from them. */
  dropUnconfirmed(): void {
    for (const conference of this.all()) {
      if (conference.isConfirmed) continue;
      this.root.$broadcast("dialogGone", [`UID-${conference.info.UID}`]);
      this.drop(conference);
    }
  }
}
