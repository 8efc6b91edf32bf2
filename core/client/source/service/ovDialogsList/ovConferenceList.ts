import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { awaitResult, cancelResultWait, isAwaiting } from "../../ui/keyboardFocus.ts";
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

/** The text conferences that the user has joined, and how far he has received and read them. */
export class OVConferenceList extends DialogStore<ConferenceEntry> {
  readonly messages: ConferenceMessages;
  /** The conference that opens once the user is in it. */
  #joining: number | undefined;
  /** Those that the user is leaving. A slow line still shows them, and the server refuses to let him out twice. */
  readonly #leaving = new Set<ConferenceEntry>();

  constructor(root: RootScope, route: RouteMessage) {
    super(root, "UID");
    this.messages = conferenceMessages(this, route);
  }

  protected newest({ ConvID }: Conference): number {
    return ConvID;
  }

  tellRead({ UID, IDMsgRead }: Conference): void {
    this.root.SendCMDToServer([CMD.cs_conf_read_message, ovConst.SessionID, UID, IDMsgRead]);
  }

  hasConf(uid: number): boolean {
    return this.held.has(uid);
  }

  getConfName(uid: number | undefined): string {
    return this.get(uid)?.info.ConfName ?? "";
  }

  getActiveConfs(): ForwardTargets["confs"] {
    return this.all().map(({ info }) => ({ UID: info.UID, Name: info.ConfName, Type: info.ConfType }));
  }

  /** Counts a message as held; true when it is the newest. */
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

  /** True the first time where the server has no mark: at the next start it would take what is unread now for read. */
  mark(uid: number): boolean {
    const conference = this.get(uid);
    if (!conference || conference.isMarked) return false;
    conference.isMarked = true;
    return true;
  }

  /** Read in another client, maybe before the message itself has come here. */
  setMsgRead(uid: number, index: number): void {
    this.mark(uid);
    const info = this.get(uid)?.info;
    if (!info) return;
    info.IDMsgRead = Math.max(info.IDMsgRead, index);
    info.ConvID = Math.max(info.ConvID, index);
    info.IDMsgGot = Math.max(info.IDMsgGot, index);
  }

  /** The user is in this conference, since just now or since before the connection was lost. */
  addConf(source: ConferenceRecord & { UID: number }): void {
    const { UID, State, Type, Invoker, Data } = source;
    const fields = conferenceFields(source);
    const held = this.get(UID);
    const hadMedia = Boolean(held?.info.State);
    const conference = held ?? this.#hold(newConference({ ...fields, UID }));
    const { info } = conference;
    const wasRead = info.IDMsgRead;
    Object.assign(info, fields);
    info.IDMsgRead = Math.min(Math.max(info.IDMsgRead, wasRead), info.ConvID);
    conference.isConfirmed = true;
    conference.isMarked ||= Boolean(source.IDMsgRead);
    if (held?.messages.wasLonger(fields.ConvID)) held.messages.forget();
    // Its voice or video conference may have begun or ended while the connection was lost.
    if (held && (hadMedia || State)) this.root.$broadcast("conf_status_change", [{ UID, State, Type, Invoker, Data }]);
    if (info.ConvID > 0 && info.IDMsgGot < info.ConvID) {
      info.IDMsgGot = info.ConvID;
      this.root.SendCMDToServer([CMD.cs_conf_got_message, ovConst.SessionID, UID, info.ConvID]);
    }
    // It may have been told to a connection that was already lost.
    if (held && (fields.IDMsgRead ?? 0) < info.IDMsgRead) this.tellRead(info);
    const unread = info.ConvID - info.IDMsgRead;
    this.root.$broadcast("addOrUpdateConfDialogs", [{ ...info }]);
    if (unread > 0) {
      const text = `${ovService.Lang(722, [info.ConfName])}${unread}`;
      this.root.$broadcast("showNotifyMessage", [true, text, "", true, UID]);
    } else if (held && info.IDMsgRead > wasRead) {
      // Read at another computer meanwhile.
      tellHost(CMD.ce_hide_notify, `UID-${UID}`);
    }
    this.#present(conference, source.OpenNow);
  }

  /** Brings it into view if the user waits for it, or has it open already. */
  #present(conference: ConferenceEntry, isWanted?: boolean): void {
    const { UID, ConvID, IDMsgRead } = conference.info;
    if (UID === this.#joining) {
      this.#joining = undefined;
      // Whoever has gone on elsewhere finds it in his list.
      if (isAwaiting()) {
        this.#select(UID);
        return;
      }
    }
    const isLoggingIn = this.root.skipInitialDialogOpen && !ovConst.UserInfo.hasInvite;
    // A user who waits for the conference that they have created gets it opened by that answer.
    const opensNow = isWanted || (this.held.size === 1 && !isLoggingIn && !isAwaiting());
    // The page that lies over it stays, and so does what stands beside it.
    if (this.isCurrent(UID)) this.messages.catchUp(conference, ConvID - IDMsgRead);
    else if (opensNow && this.root.GetChatType() !== "BBS") {
      openOrOffer(this.root, () => this.#select(UID), text("news.conference", conference.info.ConfName), "dialog");
    }
  }

  #hold(info: Conference): ConferenceEntry {
    const conference = {
      info,
      messages: new Timeline(this.messages.door(info.UID)),
      members: new Map(),
      isConfirmed: true,
      isMarked: false,
    };
    this.held.set(info.UID, conference);
    return conference;
  }

  #select(uid: number): void {
    this.root.$broadcast("selectDialog", [`UID-${uid}`]);
  }

  /** Brings the conference into the chat window; the user joins it first when he is not in it. */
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
    // Once it is in view it counts as read.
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

  /** The server refuses something, maybe this: whoever puts the user into the conference later doesn't open it for him. */
  forgetOrders(): void {
    cancelResultWait();
    this.#joining = undefined;
    this.#leaving.clear();
  }

  mediaStatus({ info }: ConferenceEntry): MediaStatus {
    return { UID: info.UID, State: info.State, Type: info.Type, Invoker: info.Invoker };
  }

  /** Of the conference, or of the open one. */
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

  /** Nobody finds a hidden conference again by himself, so one click is not enough. */
  async leaveConf(uid: number): Promise<void> {
    if (!this.hasConf(uid)) return;
    const message = `${ovService.Lang(28)} "${this.getConfName(uid)}"?`;
    const isMeant = await askConfirmation({
      message,
      confirm: ovService.Lang(43),
      cancel: ovService.Lang(44),
      danger: true,
    });
    if (!isMeant) return;
    // The server confirms it first. The dialog that opens then is the answer to the user, as after closing a private one.
    if (this.isCurrent(uid)) awaitResult();
    sendReliably(this.root, () => {
      const conference = this.get(uid);
      // After a lost connection he may be out already.
      if (!conference || this.#leaving.has(conference)) return;
      this.#leaving.add(conference);
      this.root.SendCMDToServer([CMD.cs_leave_txt_channel, ovConst.SessionID, uid]);
    });
  }

  /** The user is no longer in the conference. */
  drop(conference: ConferenceEntry): void {
    const { info, messages } = conference;
    messages.restart();
    this.messages.forget(info.UID);
    this.held.delete(info.UID);
    this.root.$broadcast("removeConfFromDialogs", [info.UID, !this.#leaving.has(conference)]);
  }

  /** The connection was lost: the next login tells of every conference anew. The messages stay, and what was read. */
  clearUserList(): void {
    this.forgetOrders();
    for (const conference of this.held.values()) {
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

  /** The login is through: whatever the server did not name has been closed, or the user was put out of it. */
  dropUnconfirmed(): void {
    for (const conference of this.all()) {
      if (conference.isConfirmed) continue;
      this.root.$broadcast("dialogGone", [`UID-${conference.info.UID}`]);
      this.drop(conference);
    }
  }
}
