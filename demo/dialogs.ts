import { crc32 } from "node:zlib";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import type { Hub } from "./hub.ts";
import { personOf, touchDialogList } from "./people.ts";
import type { Store } from "./store.ts";
import { parseRanges, utcText } from "./wire.ts";

/** A private dialog, with its two people in `low` and `high`, or a conference. */
export interface Dialog {
  id: number;
  low: number | null;
  high: number | null;
  name: string;
  topic: string;
  password: string;
  kind: number;
  owner: number;
  /** Index of the latest record. Edits, deletions and reactions are records too. */
  last: number;
}

export interface Message {
  idx: number;
  author: number;
  type: number;
  text: string;
  mod: number;
  time: number;
  /** Reactions in the order in which they were chosen: a JSON list of [user number, code]. */
  reactions: string | null;
}

export interface Marks {
  got: number;
  read: number;
}

/** Returns the private dialog of two people, and creates it if necessary. */
export function privateDialog(store: Store, one: number, other: number): Dialog {
  const pair = [Math.min(one, other), Math.max(one, other)] as const;
  const known = store.row<Dialog>("SELECT * FROM dialogs WHERE low = ? AND high = ?", ...pair);
  if (known) return known;
  const { id } = store.run("INSERT INTO dialogs (low, high) VALUES (?, ?)", ...pair);
  for (const uin of new Set(pair)) store.run("INSERT INTO members (dialog, uin, listed) VALUES (?, ?, 0)", id, uin);
  return dialogOf(store, id) as Dialog;
}

export function dialogOf(store: Store, id: number): Dialog | undefined {
  return store.row<Dialog>("SELECT * FROM dialogs WHERE id = ?", id);
}

export const isPrivate = (dialog: Dialog) => dialog.low !== null;

export function membersOf(store: Store, dialog: number): number[] {
  return store.rows<{ uin: number }>("SELECT uin FROM members WHERE dialog = ?", dialog).map(({ uin }) => uin);
}

export function marksOf(store: Store, dialog: number, uin: number): Marks | undefined {
  return store.row<Marks>("SELECT got, read FROM members WHERE dialog = ? AND uin = ?", dialog, uin);
}

/** Raises a person's marks up to a record, and returns its index. A message that is read also counts as received. */
export function raiseMarks(store: Store, dialog: Dialog, uin: number, what: keyof Marks, upTo: number): number {
  const mark = Math.min(upTo, dialog.last);
  const read = what === "read" ? mark : 0;
  store.run(
    "UPDATE members SET got = max(got, ?), read = max(read, ?) WHERE dialog = ? AND uin = ?",
    mark,
    read,
    dialog.id,
    uin,
  );
  return mark;
}

/** Raises a person's mark in a private dialog, notifies the other person, and returns the mark. */
export function markPrivate(hub: Hub, dialog: Dialog, uin: number, what: keyof Marks, upTo: number): number {
  const before = marksOf(hub.store, dialog.id, uin)?.[what] ?? 0;
  const mark = raiseMarks(hub.store, dialog, uin, what, upTo);
  if (mark > before) {
    const code = what === "read" ? CMD.sc_private_read_notify : CMD.sc_private_got_notify;
    for (const member of membersOf(hub.store, dialog.id)) {
      touchDialogList(hub.store, member);
      if (member !== uin) hub.tell([member], code, { UIN: uin, ID: mark });
    }
  }
  return mark;
}

/** Checksum of a conference's members, by which a client knows whether its list is up to date. */
export function membersSum(members: number[]): number {
  return crc32(members.toSorted((a, b) => a - b).join(","));
}

export function messageOf(store: Store, dialog: number, idx: number): Message | undefined {
  return store.row<Message>("SELECT * FROM messages WHERE dialog = ? AND idx = ?", dialog, idx);
}

/** Adds a record to a dialog. Its author has received it, and has also read it if nothing before it was unread. */
function append(store: Store, id: number, author: number, type: number, text: string, time = Date.now()): Message {
  return store.together(() => {
    store.run("UPDATE dialogs SET last = last + 1 WHERE id = ?", id);
    const idx = dialogOf(store, id)?.last ?? 0;
    store.run(
      "INSERT INTO messages (dialog, idx, author, type, text, time) VALUES (?, ?, ?, ?, ?, ?)",
      id,
      idx,
      author,
      type,
      text,
      time,
    );
    const own = "UPDATE members SET got = ?, read = read + (read = ?) WHERE dialog = ? AND uin = ?";
    store.run(own, idx, idx - 1, id, author);
    return { idx, author, type, text, mod: CMD.msgMods.NONE, time, reactions: null };
  });
}

/** Adds a record and sends it to all devices of the members. For the author's devices, it is the confirmation. */
export function post(hub: Hub, dialog: Dialog, author: number, type: number, text: string, time = Date.now()): Message {
  const { store } = hub;
  const message = append(store, dialog.id, author, type, text, time);
  deliver(hub, dialog, message);
  for (const listener of hub.listeners) listener(dialog, message);
  return message;
}

/** Has a dialog with everybody, but isn't in the directory. */
const ROBOT = { uin: 0, state: CMD.userStates.online, presence: CMD.userStates.online };

function deliver(hub: Hub, dialog: Dialog, message: Message): void {
  const { store } = hub;
  const { author, type, text } = message;
  const record = { Idx: message.idx, Msg: text, MsgType: type, Mod: message.mod, dtUTC: utcText(message.time) };
  if (!isPrivate(dialog)) {
    hub.tell(membersOf(store, dialog.id), CMD.sc_put_msg2txt_channel, { ...record, UID: dialog.id, UIN: author });
    return;
  }
  const other = dialog.low === author ? dialog.high : dialog.low;
  const [from, to = ROBOT] = [personOf(store, author), personOf(store, other ?? 0)];
  if (!from) return;
  store.run("UPDATE members SET listed = 1 WHERE dialog = ?", dialog.id);
  for (const uin of new Set([from.uin, to.uin])) {
    hub.tell([uin], CMD.sc_private, {
      ...record,
      UINFrom: from.uin,
      UINTo: to.uin,
      Nick: from.name,
      StateFrom: hub.stateOf(from),
      StateTo: hub.stateOf(to),
      ChangeID: from.change_id,
      DlgIdx: touchDialogList(store, uin),
    });
  }
}

/** Returns the latest records, oldest first. */
export function newestHistory(store: Store, dialog: number, count: number): object[] {
  return store
    .rows<Message>("SELECT * FROM messages WHERE dialog = ? ORDER BY idx DESC LIMIT ?", dialog, count)
    .reverse()
    .map(historyRecord);
}

/** Returns the records in ranges such as "5-7,9", oldest first. Records may be missing in a range. */
export function historyOf(store: Store, dialog: number, ranges: string): object[] {
  const found = new Map<number, Message>();
  for (const [from, to] of parseRanges(ranges)) {
    const sql = "SELECT * FROM messages WHERE dialog = ? AND idx BETWEEN ? AND ?";
    for (const message of store.rows<Message>(sql, dialog, from, to)) found.set(message.idx, message);
  }
  return [...found.values()].sort((a, b) => a.idx - b.idx).map(historyRecord);
}

function historyRecord(message: Message): object {
  return {
    UIN: message.author,
    Idx: message.idx,
    Msg: message.text,
    MsgType: message.type,
    Mod: message.mod,
    dtUTC: utcText(message.time),
    ...(message.reactions ? { Reactions: reactionsSummary(message.reactions) } : {}),
  };
}

export type Choice = [uin: number, code: string];

/**
 * Returns the reactions as clients need them: totals in the order of the first choice, and the choice of each person.
 */
export function reactionsSummary(reactions: string | null): { Total: string[]; Details: Record<string, string> } {
  const choices = JSON.parse(reactions ?? "[]") as Choice[];
  const totals = new Map<string, number>();
  for (const [, code] of choices) totals.set(code, (totals.get(code) ?? 0) + 1);
  return {
    Total: [...totals].map(([code, count]) => `${code}-${count}`),
    Details: Object.fromEntries(choices.map(([uin, code]) => [uin, `${code}-`])),
  };
}

/** Records that change other messages. A dialog's preview shows the latest of all others. */
const { TEXT_MODIFY, ADM_DELETE_MESSAGE, REACTION } = CMD.msgType;

/** SQL for queries of dialogs `d`: the index of the message that the list of dialogs shows. */
export const SHOWN_LAST = `(SELECT idx FROM messages WHERE dialog = d.id AND mod <> ${CMD.msgMods.DELETED}
  AND type NOT IN (${TEXT_MODIFY}, ${ADM_DELETE_MESSAGE}, ${REACTION}) ORDER BY idx DESC LIMIT 1)`;

/** Returns the text that people see of a message: of a reply its own text, not the quote, and of a link the address. */
export function shownText({ type, text }: Pick<Message, "type" | "text">): string {
  if (type === CMD.msgType.FORMATTED_TEXT) return text.replace(/\[\/?(?:font|p)\b[^\]\n]*\]/g, "");
  if (type !== CMD.msgType.REPLY && type !== CMD.msgType.ANY_LINK) return text;
  try {
    const { Reply, Link } = JSON.parse(text) as { Reply?: { Msg?: unknown }; Link?: unknown };
    return String(Reply?.Msg ?? Link ?? "");
  } catch {
    return text;
  }
}

/** Returns the beginning of a message for the list of dialogs: of a reply its own text, and otherwise the raw body. */
export function previewOf(message: Pick<Message, "type" | "text">): string {
  return (message.type === CMD.msgType.REPLY ? shownText(message) : message.text).slice(0, 50);
}
