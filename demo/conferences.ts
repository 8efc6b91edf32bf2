import { CMD } from "../core/client/modules/cmd/cmd.ts";
import {
  type Dialog,
  dialogOf,
  historyOf,
  isPrivate,
  type Message,
  marksOf,
  membersOf,
  membersSum,
  newestHistory,
  post,
  previewOf,
  raiseMarks,
  SHOWN_LAST,
} from "./dialogs.ts";
import { ACCESS_DENIED, answer, type Call, type Client, type Commands, type Hub, need, Refusal } from "./hub.ts";
import { myConference, say } from "./messages.ts";
import { passwordFits, protect } from "./passwords.ts";
import { personOf } from "./people.ts";
import type { Store } from "./store.ts";
import { toRanges, utcText } from "./wire.ts";

const { RS, confType, msgType } = CMD;

/** The error when a person can't enter a conference. The one for a wrong password would end the client's session. */
const NO_ENTRY = 8;

export interface NewConference {
  name: string;
  topic?: string;
  password?: string;
  kind?: number;
  owner: number;
  members: number[];
}

export function addConference(store: Store, conference: NewConference): Dialog {
  const { id } = store.run(
    "INSERT INTO dialogs (name, topic, password, kind, owner) VALUES (?, ?, ?, ?, ?)",
    conference.name,
    conference.topic ?? "",
    protect(conference.password ?? ""),
    conference.kind ?? confType.STANDARD,
    conference.owner,
  );
  for (const uin of new Set([conference.owner, ...conference.members])) addMember(store, id, uin);
  return dialogOf(store, id) as Dialog;
}

/** Adds a member, for whom all earlier messages count as read. */
function addMember(store: Store, dialog: number, uin: number): void {
  const sql =
    "INSERT OR IGNORE INTO members (dialog, uin, got, read) SELECT id, ?, last, last FROM dialogs WHERE id = ?";
  store.run(sql, uin, dialog);
}

/** Returns the data of a conference for one of its members. */
function joinRecord({ store, media }: Hub, dialog: Dialog, uin: number): object {
  const running = media.get(dialog.id);
  const marks = marksOf(store, dialog.id, uin);
  const sql = `SELECT m.* FROM dialogs d JOIN messages m ON m.dialog = d.id AND m.idx = ${SHOWN_LAST} WHERE d.id = ?`;
  const last = store.row<Message>(sql, dialog.id);
  return {
    UID: dialog.id,
    State: running?.kind ?? 0,
    ...(running ? { Invoker: running.invoker } : {}),
    ConfName: dialog.name,
    ConfTopic: dialog.topic,
    ConfType: dialog.kind,
    ConvID: dialog.last,
    IDMsgGot: marks?.got ?? 0,
    IDMsgRead: marks?.read ?? 0,
    UserListCRC32: membersSum(membersOf(store, dialog.id)),
    ...(last && {
      LastMsgType: last.type,
      LastMsgCutText: previewOf(last),
      LastSpeaker: last.author,
      dtUTCLastMsg: utcText(last.time),
    }),
  };
}

/** Sends a client its conferences after the login. */
export function sendConferences(hub: Hub, client: Client): void {
  const sql = `SELECT d.* FROM members m JOIN dialogs d ON d.id = m.dialog WHERE m.uin = ? AND d.low IS NULL`;
  for (const dialog of hub.store.rows<Dialog>(sql, client.uin)) {
    client.send(CMD.sc_join_txt_channel, joinRecord(hub, dialog, client.uin));
  }
}

/** Adds people to a conference, and notifies them and the earlier members. */
function join({ hub, store }: Call, dialog: Dialog, newcomers: number[]): void {
  const before = membersOf(store, dialog.id);
  const added = newcomers.filter((uin) => !before.includes(uin) && personOf(store, uin));
  for (const uin of added) addMember(store, dialog.id, uin);
  for (const uin of added) hub.tell([uin], CMD.sc_join_txt_channel, joinRecord(hub, dialog, uin));
  if (added.length) hub.tell(before, CMD.sc_join_newbies_to_txt_conf, { UID: dialog.id, UINS: added.join(",") });
}

export const conferenceCommands: Commands = {
  [CMD.cs_get_channels_list]: answer(CMD.sc_get_channels_list, ({ store, client }) => {
    const sql = `SELECT d.*, (SELECT count(*) FROM members WHERE dialog = d.id) AS users FROM dialogs d
      WHERE d.low IS NULL AND (d.kind <> ? OR EXISTS (SELECT 1 FROM members WHERE dialog = d.id AND uin = ?))`;
    const conferences = store.rows<Dialog & { users: number }>(sql, confType.HIDDEN, client.uin);
    return Object.fromEntries(
      conferences.map((dialog) => [
        dialog.id,
        {
          Name: dialog.name,
          Topic: dialog.topic,
          UsersCount: dialog.users,
          ConfType: dialog.kind,
          Secured: dialog.password !== "",
        },
      ]),
    );
  }),

  [CMD.cs_create_txt_channel]: (call) => {
    need(call, RS.QTxtChCreate);
    const { hub, store, client, data } = call;
    const name = data.text("Name").trim();
    if (!name) throw new Refusal(ACCESS_DENIED);
    const invited = data.ints("JoinUsers").filter((uin) => uin !== client.uin && personOf(store, uin));
    const kind = data.int("ConfType") || confType.STANDARD;
    const topic = data.text("Topic");
    const dialog = addConference(store, {
      name,
      topic,
      password: data.text("Pass"),
      kind,
      owner: client.uin,
      members: invited,
    });
    for (const uin of [client.uin, ...invited]) {
      hub.tell([uin], CMD.sc_join_txt_channel, joinRecord(hub, dialog, uin));
    }
    const body = { Name: name, Topic: topic, ...(invited.length ? { JoinUsers: invited.join(",") } : {}) };
    post(hub, dialog, client.uin, msgType.CONF_JUST_CREATED, JSON.stringify(body));
  },

  [CMD.cs_join_txt_channel]: (call) => {
    need(call, RS.QTxtChJoin);
    const { hub, store, client, data } = call;
    const dialog = dialogOf(store, data.int("UID"));
    if (!dialog || isPrivate(dialog)) throw new Refusal(ACCESS_DENIED);
    if (marksOf(store, dialog.id, client.uin)) {
      client.send(CMD.sc_join_txt_channel, joinRecord(hub, dialog, client.uin));
      return;
    }
    if (!passwordFits(dialog.password, data.text("Pass"))) throw new Refusal(NO_ENTRY);
    join(call, dialog, [client.uin]);
  },

  [CMD.cs_forcibly_join_to_text_channel]: (call) => {
    const { hub, client, data } = call;
    const dialog = myConference(call, data.int("UID"));
    const invited = data.ints("UINS");
    join(call, dialog, invited);
    post(hub, dialog, client.uin, msgType.CONF_INVITED, JSON.stringify({ UINS: invited.join(",") }));
  },

  [CMD.cs_leave_txt_channel]: (call) => {
    need(call, RS.QAllowExitTextConfs);
    const { hub, store, client, data } = call;
    const dialog = myConference(call, data.int("UID"));
    hub.tell(membersOf(store, dialog.id), CMD.sc_leave_txt_channel, { UID: dialog.id, UIN: client.uin });
    store.run("DELETE FROM members WHERE dialog = ? AND uin = ?", dialog.id, client.uin);
  },

  [CMD.cs_close_text_conf]: (call) => {
    const { hub, store, client, data } = call;
    const dialog = myConference(call, data.int("UID"));
    if (dialog.owner !== client.uin) need(call, RS.QAllowCloseConf);
    hub.tell(membersOf(store, dialog.id), CMD.sc_kill_txt_ch, { UID: dialog.id });
    for (const table of ["members", "messages"]) store.run(`DELETE FROM ${table} WHERE dialog = ?`, dialog.id);
    store.run("DELETE FROM dialogs WHERE id = ?", dialog.id);
  },

  [CMD.cs_put_msg2txt_channel]: (call) => {
    need(call, RS.QTxtChSay);
    say(call, myConference(call, call.data.int("UID")));
  },

  [CMD.cs_conf_got_message]: (call) => {
    raiseMarks(call.store, myConference(call, call.data.int("UID")), call.client.uin, "got", call.data.int("ID"));
  },

  [CMD.cs_conf_read_message]: (call) => {
    const { hub, store, client, data } = call;
    const dialog = myConference(call, data.int("UID"));
    const upTo = raiseMarks(store, dialog, client.uin, "read", data.int("ID"));
    hub.tell([client.uin], CMD.sc_conf_read, { UID: dialog.id, ID: upTo });
  },

  [CMD.cs_get_conf_user_list]: answer(CMD.sc_conf_user_list, (call) => {
    const dialog = myConference(call, call.data.int("UID"));
    const members = membersOf(call.store, dialog.id);
    const list = call.data.flag("Ranges") ? { Ranges: toRanges(members) } : { UINS: members.join(",") };
    return { UID: dialog.id, UserListCRC32: membersSum(members), ...list };
  }),

  [CMD.cs_sync_conf_history]: answer(CMD.sc_sync_conf_history, (call) => {
    const { store, data } = call;
    const dialog = myConference(call, data.int("UID"));
    const Data = historyOf(store, dialog.id, data.text("Ranges"));
    return { UID: dialog.id, Data, ...(data.has("What") ? { What: data.text("What") } : {}) };
  }),

  [CMD.cs_get_channel_history_messages]: answer(CMD.sc_channel_history_messages, (call) => {
    const dialog = myConference(call, call.data.int("UID"));
    return { UID: dialog.id, Data: newestHistory(call.store, dialog.id, Math.min(call.data.int("Last"), 100)) };
  }),

  [CMD.cs_typing_notify_conf]: (call) => {
    const dialog = myConference(call, call.data.int("UID"));
    const others = membersOf(call.store, dialog.id).filter((uin) => uin !== call.client.uin);
    call.hub.tell(others, CMD.sc_typing_notify_conf, { UIN: call.client.uin, UID: dialog.id });
  },
};
