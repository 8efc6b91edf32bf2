import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { post, privateDialog } from "./dialogs.ts";
import { answer, type Commands, type Hub, need } from "./hub.ts";
import { personOf } from "./people.ts";
import { utcText, utcTime } from "./wire.ts";

const { RS } = CMD;
const DAY = 86_400_000;

interface Broadcast {
  id: number;
  uin: number;
  people: string;
  type: number;
  text: string;
  files: string;
  notify: number;
  time: number;
  expires: number;
}

/** Returns a broadcast as its recipients get it. */
function received(hub: Hub, broadcast: Broadcast): object {
  return {
    ID: broadcast.id,
    DisplayName: personOf(hub.store, broadcast.uin)?.name ?? "",
    uinOwner: broadcast.uin,
    dtCreatedUTC: utcText(broadcast.time),
    msg_type: broadcast.type,
    msg: broadcast.text,
    files_list: JSON.parse(broadcast.files) as unknown,
    read_notify: broadcast.notify === 1,
  };
}

/** Sends a person their unread broadcasts. */
export function sendBroadcasts(hub: Hub, uin: number): void {
  const waiting = hub.store.rows<Broadcast>(
    `SELECT b.* FROM receivers r JOIN broadcasts b ON b.id = r.broadcast
      WHERE r.uin = ? AND r.read = 0 AND b.expires > ? ORDER BY b.id`,
    uin,
    Date.now(),
  );
  const payload = waiting.map((broadcast) => received(hub, broadcast));
  if (payload.length) hub.tell([uin], CMD.sc_broadcast, payload);
}

export interface NewBroadcast {
  people: number[];
  /** 0: to be seen, 1: to be read, 2: to be answered. */
  type: number;
  text: string;
  files?: object[];
  /** Whether the sender is notified when someone has read it. */
  notify?: boolean;
  time?: number;
  expires?: number;
}

/** Sends a broadcast. People who are offline get it with their next login. Returns its ID. */
export function broadcast(hub: Hub, uin: number, sent: NewBroadcast): number {
  const { store } = hub;
  const { people, type, text, files = [], notify = false, time = Date.now(), expires = Number.NaN } = sent;
  const { id } = store.run(
    "INSERT INTO broadcasts (uin, people, type, text, files, notify, time, expires) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
    ...[uin, people.join(","), type, text, JSON.stringify(files), notify ? 1 : 0, time],
    Number.isNaN(expires) ? time + DAY : expires,
  );
  for (const uin of people) store.run("INSERT INTO receivers (broadcast, uin) VALUES (?, ?)", id, uin);
  const row = store.row<Broadcast>("SELECT * FROM broadcasts WHERE id = ?", id);
  if (row) hub.tell(people, CMD.sc_broadcast, [received(hub, row)]);
  return id;
}

/** Marks broadcasts as read, and notifies the senders who have asked for it. */
function markRead(hub: Hub, reader: number, ids: number[]): void {
  for (const id of ids) {
    const mark = hub.store.run(
      "UPDATE receivers SET read = 1 WHERE broadcast = ? AND uin = ? AND read = 0",
      id,
      reader,
    );
    const broadcast = hub.store.row<Broadcast>("SELECT * FROM broadcasts WHERE id = ?", id);
    if (!mark.changes || !broadcast?.notify) continue;
    const sql = "SELECT sum(read) AS read, count(*) AS total FROM receivers WHERE broadcast = ?";
    const counts = hub.store.row<{ read: number; total: number }>(sql, id);
    hub.tell([broadcast.uin], CMD.sc_broadcast_read_notify, {
      ID: id,
      ReadedCount: counts?.read,
      TotalCount: counts?.total,
      UserNick: personOf(hub.store, reader)?.name ?? "",
    });
  }
}

interface Notice {
  id: number;
  uin: number;
  text: string;
  sticky: number;
  time: number;
}

export const newsCommands: Commands = {
  [CMD.cs_send_broadcast]: answer(CMD.sc_broadcast_sent_ok, (call) => {
    need(call, RS.QBroadcasts);
    const { hub, store, client, data } = call;
    const files = data.object("Files");
    const ID = broadcast(hub, client.uin, {
      people: data.ints("UsersList").filter((uin) => personOf(store, uin)),
      type: data.int("MsgType"),
      text: data.text("Msg"),
      files: Array.isArray(files) ? files : [],
      notify: data.flag("ReadingNotify"),
      expires: utcTime(data.text("ActualTo")),
    });
    return { ID };
  }),

  [CMD.cs_broadcast_just_readed]: ({ hub, client, data }) => {
    const { store } = hub;
    for (const [id, answer] of Object.entries(data.values)) {
      const text = String((answer as { ReplyText?: unknown } | null)?.ReplyText ?? "").trim();
      const sql = `SELECT b.uin FROM receivers r JOIN broadcasts b ON b.id = r.broadcast
        WHERE r.broadcast = ? AND r.uin = ? AND r.read = 0`;
      const asker = text ? store.row<{ uin: number }>(sql, Number(id), client.uin) : undefined;
      if (asker) post(hub, privateDialog(store, client.uin, asker.uin), client.uin, CMD.msgType.TEXT, text);
    }
    markRead(hub, client.uin, Object.keys(data.values).map(Number).filter(Number.isSafeInteger));
    for (const device of hub.clients(client.uin)) if (device !== client) device.send(CMD.sc_close_broadcast_window);
  },
  [CMD.cs_broadcast_readed_notify]: ({ hub, client, data }) => {
    markRead(hub, client.uin, Object.keys(data.values).map(Number).filter(Number.isSafeInteger));
  },

  [CMD.cs_get_broadcasts_history]: answer(CMD.sc_broadcasts_list_history, ({ store, client, data }) => {
    const [from, to] = [utcTime(data.text("dtFrom")) || 0, utcTime(data.text("dtTo")) || Date.now() + DAY];
    const state = data.text("ActiveState");
    const sql = "SELECT * FROM broadcasts WHERE uin = ? AND time BETWEEN ? AND ? ORDER BY id DESC";
    const sent = store.rows<Broadcast>(sql, client.uin, from, to);
    const wanted = sent.filter(({ expires }) => state === "2" || expires > Date.now() === (state === "0"));
    return wanted.map((broadcast) => ({
      ID: broadcast.id,
      Users: broadcast.people,
      Msg: `L$${broadcast.text}`,
      dtCreatedUTC: utcText(broadcast.time),
      dtExpiredUTC: utcText(broadcast.expires),
      Files: JSON.parse(broadcast.files) as unknown,
    }));
  }),

  [CMD.cs_get_bbs]: answer(CMD.sc_bbs_body, ({ store }) => {
    const sql = "SELECT * FROM board WHERE expires > ? ORDER BY sticky DESC, id DESC";
    return store.rows<Notice>(sql, Date.now()).map((notice) => ({
      ID: notice.id,
      UIN: notice.uin,
      DisplayName: personOf(store, notice.uin)?.name ?? "",
      Msg: `${notice.text}\u041e\u00ac`,
      dtCreated: utcText(notice.time),
      Top: notice.sticky === 1,
    }));
  }),

  [CMD.cs_add_new_bbs]: (call) => {
    need(call, RS.QBBSPost);
    const { hub, store, client, data } = call;
    const expires = utcTime(data.text("Expired"));
    store.run(
      "INSERT INTO board (uin, text, sticky, time, expires) VALUES (?, ?, ?, ?, ?)",
      client.uin,
      data.text("Msg"),
      data.flag("Sticky") ? 1 : 0,
      Date.now(),
      Number.isNaN(expires) ? Date.now() + 30 * DAY : expires,
    );
    hub.tell(
      hub.everyone().map(({ uin }) => uin),
      CMD.sc_bbs_changed,
      {},
    );
  },
};
