import { CMD } from "../../../modules/cmd/cmd.ts";
import type { MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { CounterUpdate } from "../../service/ovDialogsList/events.ts";
import type { Conference, ConferencePreview, PrivateDialog, StateMap } from "../../service/ovDialogsList/records.ts";
import { RowList } from "./rowList.ts";

interface Item {
  /** "d" and the ID of the dialog: "dUIN-12", "dUID-3". */
  readonly id: string;
  readonly Name: string;
  /** Number of unread messages. */
  readonly Badge: number;
  /** Time of the newest message in milliseconds since 1970, or 0 if there is none. */
  readonly time: number;
}

export interface ConferenceItem extends Item {
  readonly UID: number;
  /** State of the voice or video conference in it, one of `mediaConf`. */
  readonly State: number;
  readonly LastMsgType: MessageType | -1;
  readonly LastMsgCutText: string;
  readonly LastSpeaker: number;
  /** Number of members who are online. */
  readonly userCount: number;
}

export interface PrivateItem extends Item {
  readonly UIN: number;
  readonly Speaker: number;
  readonly MsgCut: string;
  readonly MsgType: MessageType;
  readonly onlineState: number;
}

export type DialogItem = ConferenceItem | PrivateItem;
type PrivateFields = Partial<PrivateDialog> & { Badge?: number };

const byTime = (a: Item, b: Item) => b.time - a.time;

/**
 * The rows of the dialogs panel, updated by messages, read marks and presence. Changed rows are replaced and never
 * modified, so that a list can tell which ones to redraw.
 */
export class DialogRows {
  readonly #conferences = new RowList<ConferenceItem>();
  readonly #privates = new RowList<PrivateItem>();
  /** Sorted lazily, since each login sends thousands of conferences one by one. */
  #isSorted = true;
  /** ID of the row of the open dialog. */
  selected = "";
  /** Row IDs of dialogs with content that could not be sent. */
  unsent: ReadonlySet<string> = new Set();
  /** Whether the server has sent its lists. Until then, an empty list doesn't mean that there are no dialogs. */
  areLoaded = false;
  readonly #isSeen: (id: string) => boolean;

  /** `isSeen`: whether the user can see the end of the dialog. */
  constructor(isSeen: (id: string) => boolean = () => true) {
    this.#isSeen = isSeen;
  }

  /** Whether new messages of the dialog count as read, because the user can see them. */
  isRead(id: string): boolean {
    return id === this.selected && this.#isSeen(id);
  }

  get conferences(): readonly ConferenceItem[] {
    if (!this.#isSorted) this.#conferences.sort(byTime);
    this.#isSorted = true;
    return this.#conferences.items;
  }

  get privates(): readonly PrivateItem[] {
    return this.#privates.items;
  }

  find(id: string): DialogItem | undefined {
    return this.#conferences.get(id) ?? this.#privates.get(id);
  }

  /** Returns the number of dialogs with unread messages. */
  unread(): { conf: number; priv: number } {
    const waiting = (items: readonly Item[]) => items.filter(({ Badge }) => Badge > 0).length;
    return { conf: waiting(this.conferences), priv: waiting(this.privates) };
  }

  /**
   * Marks the dialog as the open one. It also counts as read if a user who is present has just opened it, or can see
   * its end.
   */
  select(id: string, isUserThere = true): void {
    const isRead = (isUserThere && id !== this.selected) || this.#isSeen(id);
    this.selected = id;
    if (!isRead) return;
    this.#conferences.change(id, { Badge: 0 });
    this.#privates.change(id, { Badge: 0 });
  }

  remove(id: string): void {
    this.#conferences.remove(id);
    this.#privates.remove(id);
  }

  putConference(conference: Conference): void {
    const { UID, ConfName, State, ConvID, IDMsgRead } = conference;
    const id = conferenceId(UID);
    const old = this.#conferences.get(id);
    const item: ConferenceItem = {
      id,
      UID,
      Name: ConfName,
      State,
      Badge: Math.max(ConvID - IDMsgRead, 0),
      time: timeOf(conference.dtUTCLastMsg, true),
      LastMsgType: conference.LastMsgType ?? -1,
      LastMsgCutText: conference.LastMsgCutText ?? "",
      LastSpeaker: conference.LastSpeaker ?? -1,
      userCount: old?.userCount ?? (conference.onlineCount || 1),
    };
    this.#conferences.put(item, false);
    if (item.Badge) this.#conferences.toTop(id);
    this.#isSorted = false;
  }

  changeConference(uid: number, fields: Partial<ConferenceItem>): void {
    this.#conferences.change(conferenceId(uid), fields);
  }

  /** Called when the conference has a new message. */
  previewConference(uid: number, preview: ConferencePreview): void {
    this.#conferences.change(conferenceId(uid), { ...preview, time: Date.now() });
    this.#conferences.toTop(conferenceId(uid));
  }

  /** Adds a private dialog at the top, or updates the one that is there. */
  putPrivate(fields: PrivateFields & { UIN: number }): void {
    const { UIN, DisplayName, MsgCut, Speaker, MsgType, onlineState, dt } = fields;
    const id = privateId(UIN);
    const old = this.#privates.get(id);
    const unread = fields.IDMsgLast === undefined ? undefined : fields.IDMsgLast - (fields.IDMsgRead ?? 0);
    const isOwn = Speaker !== undefined && ovService.IM(Speaker);
    const count = fields.Badge ?? (isOwn && !old ? 0 : unread) ?? old?.Badge ?? 0;
    const item: PrivateItem = {
      id,
      UIN,
      Name: DisplayName || old?.Name || "NoName",
      Speaker: Speaker ?? old?.Speaker ?? -1,
      MsgCut: MsgCut === undefined ? (old?.MsgCut ?? "") : MsgCut.replaceAll(ovConst.ovPara, ""),
      MsgType: MsgType ?? old?.MsgType ?? CMD.msgType.TEXT,
      Badge: this.isRead(id) ? 0 : Math.max(count, 0),
      onlineState: onlineState ?? old?.onlineState ?? ovConst.states.offline,
      time: dt === undefined ? (old?.time ?? 0) : timeOf(dt),
    };
    this.#privates.put(item, true);
  }

  changePrivate(uin: number, fields: Partial<PrivateItem>): void {
    this.#privates.change(privateId(uin), fields);
  }

  /** Users who are missing in the map are offline. */
  takeStates(states: StateMap): void {
    for (const { id, UIN, onlineState } of this.privates) {
      const now = states.get(UIN) ?? ovConst.states.offline;
      if (now !== onlineState) this.#privates.change(id, { onlineState: now });
    }
  }

  /** Sorts by time. If that is the same, dialogs with more unread messages come first. */
  sortPrivates(): void {
    this.#privates.sort((a, b) => byTime(a, b) || b.Badge - a.Badge);
  }

  /**
   * Handles a new message, which adds to the unread ones, or a read mark, which sets their number. With `isCounted`,
   * the message was counted before, or doesn't count as unread.
   */
  count(update: CounterUpdate, isCounted = false): void {
    const isMark = update.IDMsgLast !== undefined;
    const author = update.UINFrom ?? update.UIN ?? 0;
    const isOwn = update.UID === undefined && ovService.IM(author);
    const id = update.UID === undefined ? privateId((isOwn ? update.UINTo : author) ?? 0) : conferenceId(update.UID);
    const item = this.find(id);
    if (!item) return;

    const left = isMark ? Math.max(Number(update.IDMsgLast) - Number(update.IDMsgRead ?? 0), 0) : item.Badge;
    const isNew = !isMark && !isCounted && !isOwn && !this.isRead(id);
    const Badge = isNew ? left + 1 : left;
    if ("UID" in item) {
      this.#conferences.change(id, isMark ? { Badge } : { Badge, time: Date.now() });
    } else {
      const { MsgCut = "", MsgType = CMD.msgType.TEXT, Speaker = -1, onlineState, dt } = update;
      const name = update.Nick ? { DisplayName: update.Nick } : {};
      const state = onlineState === undefined ? {} : { onlineState };
      const preview = isMark && update.MsgCut === undefined ? {} : { MsgCut, MsgType, Speaker, dt: dt ?? localNow() };
      this.putPrivate({ UIN: item.UIN, ...name, ...state, ...preview, Badge });
    }
    if (isMark) return;
    this.#conferences.toTop(id);
    this.#privates.toTop(id);
  }
}

export const privateId = (uin: number) => `dUIN-${uin}`;
export const conferenceId = (uid: number) => `dUID-${uid}`;

function timeOf(text: string | undefined, utc = false): number {
  return text && text !== ovConst.neverDate ? wireDate(text, utc).getTime() || 0 : 0;
}

function localNow(): string {
  return ovService.utcTime(Date.now());
}
