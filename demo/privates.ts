import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { type Commands, type Hub, Refusal } from "./hub.ts";
import { type Person, personOf } from "./people.ts";
import type { Store } from "./store.ts";
import { utcText } from "./wire.ts";

export interface Posted {
  idx: number;
  time: number;
}

/** The private dialog of two people; made when there is none yet. */
export function privateDialog(store: Store, one: number, other: number): number {
  const pair = [Math.min(one, other), Math.max(one, other)] as const;
  const known = store.row<{ id: number }>("SELECT id FROM dialogs WHERE low = ? AND high = ?", ...pair);
  if (known) return known.id;
  const { id } = store.run("INSERT INTO dialogs (low, high) VALUES (?, ?)", ...pair);
  for (const uin of new Set(pair)) store.run("INSERT INTO members (dialog, uin) VALUES (?, ?)", id, uin);
  return id;
}

/** Writes a record at the end of a dialog. Its author has received and read it by writing it. */
export function appendRecord(
  store: Store,
  dialog: number,
  author: number,
  type: number,
  text: string,
  time = Date.now(),
): Posted {
  return store.together(() => {
    store.run("UPDATE dialogs SET last = last + 1 WHERE id = ?", dialog);
    const idx = store.row<{ last: number }>("SELECT last FROM dialogs WHERE id = ?", dialog)?.last ?? 0;
    store.run(
      "INSERT INTO messages (dialog, idx, author, type, text, time) VALUES (?, ?, ?, ?, ?, ?)",
      dialog,
      idx,
      author,
      type,
      text,
      time,
    );
    store.run("UPDATE members SET got = ?, read = ? WHERE dialog = ? AND uin = ?", idx, idx, dialog, author);
    return { idx, time };
  });
}

/** Posts a private message and brings it to every device of both, the author's own included: that confirms it. */
export function postPrivate(hub: Hub, from: Person, to: Person, type: number, text: string): Posted {
  const posted = appendRecord(hub.store, privateDialog(hub.store, from.uin, to.uin), from.uin, type, text);
  hub.tell([from.uin, to.uin], CMD.sc_private, {
    Idx: posted.idx,
    UINFrom: from.uin,
    UINTo: to.uin,
    Nick: from.name,
    Msg: text,
    MsgType: type,
    Mod: CMD.msgMods.NONE,
    dtUTC: utcText(posted.time),
    StateFrom: hub.stateOf(from),
    StateTo: hub.stateOf(to),
    ChangeID: from.change_id,
  });
  return posted;
}

export const privateCommands: Commands = {
  [CMD.cs_private_msg]: ({ hub, store, client, data }) => {
    const from = personOf(store, client.uin);
    const to = personOf(store, data.int("UIN"));
    if (!from || !to) throw new Refusal(CMD.Errors.UserNotExist, data.text("UIN"));
    postPrivate(hub, from, to, data.int("MsgType"), data.text("Msg"));
  },
};
