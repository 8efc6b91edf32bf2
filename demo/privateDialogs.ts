import { CMD } from "../core/client/modules/cmd/cmd.ts";
import {
  historyOf,
  type Marks,
  markPrivate,
  marksOf,
  newestHistory,
  post,
  previewOf,
  privateDialog,
  SHOWN_LAST,
} from "./dialogs.ts";
import { ACCESS_DENIED, answer, type Call, type Commands, need, Refusal } from "./hub.ts";
import { myPrivate, say } from "./messages.ts";
import { personOf, touchDialogList } from "./people.ts";
import type { Store } from "./store.ts";
import { utcText } from "./wire.ts";

const { RS } = CMD;

/** The maximum number of latest messages per request. */
const MAX_PAGE_SIZE = 100;

interface Entry {
  uin: number;
  last: number;
  got: number;
  read: number;
  peerGot: number;
  peerRead: number;
  change_id: number;
  state: number;
  presence: number;
  author: number | null;
  type: number | null;
  text: string | null;
  time: number | null;
}

/** Returns a person's private dialogs, latest first, each with its last message for the preview. */
function dialogList({ hub, store, client }: Call): object[] {
  const entries = store.rows<Entry>(
    `SELECT p.uin, d.last, mine.got, mine.read, peer.got AS peerGot, peer.read AS peerRead, p.change_id, p.state,
        p.presence, m.author, m.type, m.text, m.time
      FROM members mine
      JOIN dialogs d ON d.id = mine.dialog AND d.low IS NOT NULL
      JOIN members peer ON peer.dialog = d.id AND peer.uin <> mine.uin
      JOIN people p ON p.uin = peer.uin
      LEFT JOIN messages m ON m.dialog = d.id AND m.idx = ${SHOWN_LAST}
      WHERE mine.uin = ? AND mine.listed = 1
      ORDER BY coalesce(m.time, 0) DESC, d.id DESC`,
    client.uin,
  );
  return entries.map((entry) => ({
    UIN: entry.uin,
    IDMsgLast: entry.last,
    IDMsgGot: entry.got,
    IDMsgRead: entry.read,
    IDMyMsgGot: entry.peerGot,
    IDMyMsgRead: entry.peerRead,
    ChangeID: entry.change_id,
    State: hub.stateOf(entry),
    ...(entry.type === null || entry.text === null || entry.time === null
      ? {}
      : {
          MsgType: entry.type,
          MsgCut: previewOf({ type: entry.type, text: entry.text }),
          Speaker: entry.author,
          dt: utcText(entry.time),
        }),
  }));
}

/** Raises the caller's mark in a private dialog, and notifies the caller's other devices. */
function mark(call: Call, what: keyof Marks): object {
  const { hub, client, data } = call;
  const peer = data.int("UIN");
  const own = { UIN: peer, ID: markPrivate(hub, myPrivate(call, peer), client.uin, what, data.int("ID")) };
  const code = what === "read" ? CMD.sc_private_read : CMD.sc_private_got;
  for (const device of hub.clients(client.uin)) if (device !== client && device.ready) device.send(code, own);
  return own;
}

/** Returns how far the other person has received and read the caller's messages. */
function peerMarks(store: Store, dialog: number, peer: number): object {
  const marks = marksOf(store, dialog, peer);
  return { IDMsgGot: marks?.got ?? 0, IDMsgRead: marks?.read ?? 0 };
}

export const privateCommands: Commands = {
  [CMD.cs_private_request]: (call) => {
    const { hub, store, client, data } = call;
    need(call, RS.QPrivateOpen);
    if (data.text("UIN") === "0") return client.send(CMD.sc_grant_private_access, { UIN: 0 });
    const peer = personOf(store, data.int("UIN"));
    if (!peer || peer.uin === client.uin) throw new Refusal(CMD.Errors.UserNotExist, data.text("UIN"));
    const dialog = privateDialog(store, client.uin, peer.uin);
    const mine = marksOf(store, dialog.id, client.uin);
    const theirs = marksOf(store, dialog.id, peer.uin);
    store.run("UPDATE members SET listed = 1 WHERE dialog = ? AND uin = ?", dialog.id, client.uin);
    touchDialogList(store, client.uin);
    client.send(CMD.sc_grant_private_access, {
      UIN: peer.uin,
      Nick: peer.name,
      DisplayName: peer.name,
      Avatar: peer.picture_sum,
      Sex: peer.sex,
      ChangeID: peer.change_id,
      State: hub.stateOf(peer),
      IDMsgLast: dialog.last,
      IDMsgGot: mine?.got ?? 0,
      IDMsgRead: mine?.read ?? 0,
      IDMyMsgGot: theirs?.got ?? 0,
      IDMyMsgRead: theirs?.read ?? 0,
    });
  },

  [CMD.cs_private_msg]: (call) => {
    const { store, client, data } = call;
    need(call, RS.QPrivSendMessages);
    const peer = data.int("UIN");
    if (!peer) throw new Refusal(ACCESS_DENIED);
    const dialog = myPrivate(call, peer);
    const ignored = store.row<{ kinds: string }>(
      "SELECT kinds FROM ignores WHERE owner = ? AND uin = ?",
      peer,
      client.uin,
    );
    if (ignored && /\b(all|private)\b/.test(ignored.kinds)) throw new Refusal(ACCESS_DENIED);
    say(call, dialog);
  },

  [CMD.cs_get_private_dialogs]: answer(CMD.sc_private_dialogs, (call) => ({
    DlgIdx: personOf(call.store, call.client.uin)?.list_index ?? 0,
    Data: dialogList(call),
  })),

  [CMD.cs_del_private_dialog]: answer(CMD.sc_del_private_dialog, (call) => {
    const peer = call.data.int("UIN");
    // The robot isn't in the directory.
    if (!peer) return { UIN: peer };
    const { id } = myPrivate(call, peer);
    call.store.run("UPDATE members SET listed = 0 WHERE dialog = ? AND uin = ?", id, call.client.uin);
    touchDialogList(call.store, call.client.uin);
    return { UIN: peer };
  }),

  [CMD.cs_private_msg_got]: answer(CMD.sc_private_got, (call) => mark(call, "got")),
  [CMD.cs_private_msg_read]: answer(CMD.sc_private_read, (call) => mark(call, "read")),

  [CMD.cs_private_get_dialog_msg_states]: answer(CMD.sc_private_dialog_msg_states, (call) => {
    const peer = call.data.int("UIN");
    return { UIN: peer, ...peerMarks(call.store, myPrivate(call, peer).id, peer) };
  }),

  [CMD.cs_sync_private_history_last]: answer(CMD.sc_sync_private_history, (call) => {
    const peer = call.data.int("UINWith");
    const count = Math.min(call.data.int("Count") || 50, MAX_PAGE_SIZE);
    return { UINWith: peer, Data: newestHistory(call.store, myPrivate(call, peer).id, count) };
  }),

  [CMD.cs_sync_private_history]: answer(CMD.sc_sync_private_history, (call) => {
    const { data } = call;
    const peer = data.int("UINWith");
    const Data = historyOf(call.store, myPrivate(call, peer).id, data.text("Ranges"));
    return { UINWith: peer, Data, ...(data.has("What") ? { What: data.text("What") } : {}) };
  }),

  [CMD.cs_typing_notify]: ({ hub, client, data }) => {
    hub.tell([data.int("UIN")], CMD.sc_typing_notify, { UIN: client.uin });
  },

  [CMD.cs_get_users_for_redirect_dialog]: answer(
    CMD.sc_users_list_for_redirect_dialog,
    ({ hub, store, client, data }) => {
      const sql = "SELECT uin AS UIN, name AS DisplayName FROM people WHERE uin NOT IN (?, ?) ORDER BY name LIMIT 1000";
      const people = store.rows<{ UIN: number; DisplayName: string }>(sql, client.uin, data.int("UIN"));
      const present = hub.states();
      return { WebSupport: false, Users: people.filter(({ UIN }) => present.has(UIN)) };
    },
  ),

  [CMD.cs_redirect_private_talk]: (call) => {
    const { hub, store, client, data } = call;
    need(call, RS.QAllowRedirectDialogs);
    const [who, by, to] = [data.int("UIN"), client.uin, data.int("UINTo")].map((uin) => personOf(store, uin));
    if (!who || !by || !to || who.uin === to.uin) throw new Refusal(CMD.Errors.UserNotExist, data.text("UINTo"));
    const body = {
      UIN: who.uin,
      UINFrom: by.uin,
      UINTo: to.uin,
      DisplayName: who.name,
      DisplayNameFrom: by.name,
      DisplayNameTo: to.name,
    };
    // Both people get the message in their dialog with the caller: the partner, and the colleague who takes over.
    for (const uin of [who.uin, to.uin]) {
      if (uin !== by.uin) {
        post(hub, privateDialog(store, by.uin, uin), by.uin, CMD.msgType.PRIVATE_REDIRECT, JSON.stringify(body));
      }
    }
  },
};
