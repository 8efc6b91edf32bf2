import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import { DialogStore } from "./dialogStore.ts";
import type { OVHistoryDialogsList } from "./ovHistoryDialogsList.ts";
import type { OVStatusesList } from "./ovStatusesList.ts";
import { copyOf, type DialogFields, mergeDialog, newDialog, type PrivateEntry } from "./privateDialog.ts";
import { type PrivateMessages, privateMessages } from "./privateMessages.ts";
import type { ForwardTargets, OwnMarks, PrivateDialog } from "./records.ts";
import { noIndex, Timeline } from "./timeline.ts";

export type RouteMessage = (message: ChatMessageRecord) => void;

/** The user's private dialogs by partner, with the read marks of both sides. */
export class OVPrivatesList extends DialogStore<PrivateEntry> {
  readonly states: OVStatusesList;
  readonly historyDialogs: OVHistoryDialogsList;
  readonly messages: PrivateMessages;
  /** Dialogs that the user has closed, with their last index, until the server has confirmed it. */
  readonly #closed = new Map<number, number>();

  constructor(root: RootScope, route: RouteMessage, historyDialogs: OVHistoryDialogsList, states: OVStatusesList) {
    super(root, "UIN");
    this.states = states;
    this.historyDialogs = historyDialogs;
    this.messages = privateMessages(this, route);
  }

  protected newest({ IDMsgLast }: PrivateDialog): number {
    return IDMsgLast;
  }

  sendReadMark({ UIN, IDMsgRead }: PrivateDialog): void {
    this.root.SendCMDToServer([CMD.cs_private_msg_read, ovConst.SessionID, UIN, IDMsgRead]);
  }

  hasPrivate(uin: number): boolean {
    return this.dialogs.has(uin);
  }

  getPrivateInfo(uin: number): PrivateDialog | null {
    const dialog = this.get(uin);
    return dialog ? copyOf(dialog.info) : null;
  }

  /** Updates a dialog, or adds it to the list. Returns whether it is new. */
  merge(fields: DialogFields & { UIN: number }): boolean {
    const { UIN } = fields;
    if (ovService.IM(UIN)) return false;
    const held = this.get(UIN);
    const info = held?.info ?? newDialog(fields);
    if (held) mergeDialog(info, fields);
    else this.dialogs.set(UIN, this.#createEntry(info));
    const state = fields.onlineState ?? fields.State;
    info.onlineState = state === undefined ? this.states.getUserState(UIN) : this.states.setUserState(UIN, state);
    this.root.$broadcast("addOrUpdatePrivateDialog", [copyOf(info)]);
    return !held;
  }

  #createEntry(info: PrivateDialog): PrivateEntry {
    const messages = new Timeline(this.messages.timelineCallbacks(info.UIN));
    return { info, messages, isOpen: false, profile: {} };
  }

  /** Records a message as loaded. Returns whether it is the newest. */
  addMessage(uin: number, index: number, read: boolean): boolean {
    const dialog = this.get(uin);
    if (!dialog) return false;
    dialog.messages.add(index);
    const { info } = dialog;
    if (info.IDMsgLast > index) return false;
    info.IDMsgLast = index;
    if (info.IDMsgGot > index) return false;
    info.IDMsgGot = index;
    if (read) info.IDMsgRead = index;
    return true;
  }

  getFirstIdx(uin: number): number {
    return this.get(uin)?.messages.first ?? noIndex;
  }

  getLastIdx(uin: number): number {
    return this.get(uin)?.info.IDMsgLast ?? -1;
  }

  getGotIdx(uin: number): number {
    return this.get(uin)?.info.IDMsgGot ?? 0;
  }

  setMsgRead(uin: number, index: number): void {
    const info = this.get(uin)?.info;
    if (info) info.IDMsgRead = Math.max(info.IDMsgRead, index);
  }

  /** The partner has received the user's messages up to the index, or with `read` also read them. */
  setMyMsg(uin: number, index: number, read: boolean): void {
    const marks = this.get(uin)?.info.myMsg;
    if (!marks) return;
    // A mark covers all earlier messages, so a late one with a lower index changes nothing.
    marks.IDMyMsgGot = Math.max(marks.IDMyMsgGot, index);
    if (read) marks.IDMyMsgRead = Math.max(marks.IDMyMsgRead, index);
  }

  /** Returns the live record, not a copy. */
  getMyMsgReadState(uin: number): OwnMarks | undefined {
    return this.get(uin)?.info.myMsg;
  }

  getPrivatesSnapshot(): ForwardTargets["privates"] {
    return this.all().map(({ info }) => ({ UIN: info.UIN, Name: info.DisplayName, state: info.onlineState }));
  }

  setState(uin: number, state: number): number {
    const now = this.states.setUserState(uin, state);
    const dialog = this.get(uin);
    if (dialog) dialog.info.onlineState = now;
    this.root.$broadcast("changeStateForUser", [uin, now]);
    return now;
  }

  /** Called when all online states have been reloaded. */
  takeStates(): void {
    for (const { info } of this.dialogs.values()) info.onlineState = this.states.getUserState(info.UIN);
  }

  /** Called when the server has renumbered the messages. Resets all indexes, so that its next records apply. */
  renumber(): void {
    for (const { info, messages } of this.dialogs.values()) {
      messages.forget();
      const myMsg = { IDMyMsgGot: 0, IDMyMsgRead: 0 };
      Object.assign(info, { IDMsgLast: 0, IDMsgGot: 0, IDMsgRead: 0, myMsg } satisfies Partial<PrivateDialog>);
      this.merge({ UIN: info.UIN });
    }
  }

  clearPrivates(): void {
    for (const { messages } of this.dialogs.values()) messages.restart();
    this.dialogs.clear();
  }

  removePrivate(uin: number): void {
    const dialog = this.get(uin);
    if (!dialog) return;
    dialog.messages.restart();
    this.messages.forget(dialog.info.UIN);
    this.dialogs.delete(dialog.info.UIN);
    this.#sendClosed(dialog.info.UIN, dialog.info.IDMsgLast);
  }

  #sendClosed(uin: number, last: number): void {
    this.#closed.set(uin, last);
    const onConfirmed = () => void this.#closed.delete(uin);
    this.root.SendCMDToServer([CMD.cs_del_private_dialog, ovConst.SessionID, uin, onConfirmed]);
  }

  /**
   * Whether the server only lists this dialog because the connection was lost before it learnt that the user had closed
   * it. Then the request is repeated. A dialog with newer messages is listed again.
   */
  isClosed(uin: number, last: number | undefined): boolean {
    const closed = this.#closed.get(uin);
    this.#closed.delete(uin);
    if (closed === undefined || closed !== last || this.hasPrivate(uin)) return false;
    this.#sendClosed(uin, closed);
    return true;
  }
}
