import { CMD } from "../core/client/modules/cmd/cmd.ts";
import {
  type Choice,
  type Dialog,
  dialogOf,
  isPrivate,
  type Message,
  marksOf,
  messageOf,
  post,
  privateDialog,
  reactionsSummary,
} from "./dialogs.ts";
import { ACCESS_DENIED, type Call, type Commands, type Hub, need, Refusal } from "./hub.ts";
import { personOf } from "./people.ts";
import { utcText } from "./wire.ts";

const { RS, msgType, msgMods, whereType } = CMD;

/** Returns the caller's private dialog with a person, or with the robot, which only sends notifications. */
export function myPrivate({ store, client }: Call, peer: number): Dialog {
  if (peer === client.uin || (peer && !personOf(store, peer))) throw new Refusal(CMD.Errors.UserNotExist, peer);
  return privateDialog(store, client.uin, peer);
}

/** Returns a conference, if the caller is a member of it. */
export function myConference({ store, client }: Call, uid: number): Dialog {
  const dialog = dialogOf(store, uid);
  if (!dialog || isPrivate(dialog) || !marksOf(store, uid, client.uin)) throw new Refusal(ACCESS_DENIED);
  return dialog;
}

/** Types that only the server can send: changes of messages, forwarded messages and notifications. */
const SERVER_TYPES = new Set<number>([
  msgType.MEDIA_CALL,
  msgType.SERVICE,
  msgType.CONF_CHANGE_TOPIC,
  msgType.CONF_BAN,
  msgType.CONF_TURN_OUT,
  msgType.BROADCAST_NOTIFY,
  msgType.KANBAN_NOTIFY,
  msgType.ADM_DELETE_MESSAGE,
  msgType.FORUM_NOTIFY,
  msgType.PRIVATE_REDIRECT,
  msgType.FORWARD,
  msgType.CONF_JUST_CREATED,
  msgType.CONF_INVITED,
  msgType.TEXT_MODIFY,
  msgType.MEDIA_CONF_START,
  msgType.MEDIA_CONF_CLOSE,
  msgType.CONF_JOIN,
  msgType.CONF_LEAVE,
  msgType.HISTORY_REMOVED,
  msgType.REACTION,
  msgType.MEDIA_CONF_JOIN,
  msgType.MEDIA_CONF_LEAVE,
  msgType.MEDIA_CALL_START,
]);

/** Posts the caller's message in a dialog. */
export function say({ hub, client, data }: Call, dialog: Dialog): void {
  const type = data.int("MsgType") || msgType.TEXT;
  if (SERVER_TYPES.has(type)) throw new Refusal(ACCESS_DENIED);
  post(hub, dialog, client.uin, type, data.text("Msg"));
}

/** Returns the dialog for a type of dialog and an ID. */
function placeOf(call: Call, place: number, id: number): Dialog {
  return place === whereType.PRIVATE ? myPrivate(call, id) : myConference(call, id);
}

function existing({ store }: Call, dialog: Dialog, idx: number): Message {
  const message = messageOf(store, dialog.id, idx);
  if (!message || message.mod === msgMods.DELETED) throw new Refusal(ACCESS_DENIED);
  return message;
}

/**
 * Changes the text of a message. The change is a record of its own, which clients apply. The history only contains the
 * new text.
 */
export function changeText(hub: Hub, dialog: Dialog, by: number, idx: number, text: string, time?: number): void {
  const sql = "UPDATE messages SET text = ?, mod = ? WHERE dialog = ? AND idx = ?";
  hub.store.run(sql, text, msgMods.MODIFIED, dialog.id, idx);
  post(hub, dialog, by, msgType.TEXT_MODIFY, JSON.stringify({ Idx: idx, Type: 0, MsgNew: text }), time);
}

/** Deletes a message for everyone. Its text is removed, but its index and a record of the deletion stay. */
export function eraseMessage(hub: Hub, dialog: Dialog, by: number, idx: number, time?: number): void {
  const sql = "UPDATE messages SET text = '', reactions = NULL, mod = ? WHERE dialog = ? AND idx = ?";
  hub.store.run(sql, msgMods.DELETED, dialog.id, idx);
  post(hub, dialog, by, msgType.ADM_DELETE_MESSAGE, JSON.stringify({ Idx: idx, Type: 0 }), time);
}

/** Sets a person's reaction to a message. The same code again removes it, and so does an empty one. */
export function react(hub: Hub, dialog: Dialog, by: number, idx: number, code: string, time?: number): void {
  const choices = JSON.parse(messageOf(hub.store, dialog.id, idx)?.reactions ?? "[]") as Choice[];
  const others = choices.filter(([uin]) => uin !== by);
  const same = choices.some(([uin, chosen]) => uin === by && chosen === code);
  if (code && !same) others.push([by, code]);
  const reactions = others.length ? JSON.stringify(others) : null;
  hub.store.run("UPDATE messages SET reactions = ? WHERE dialog = ? AND idx = ?", reactions, dialog.id, idx);
  const body = { Idx: idx, Reactions: reactionsSummary(reactions) };
  post(hub, dialog, by, msgType.REACTION, JSON.stringify(body), time);
}

/** Lets people change the text of their own messages for a limited time. */
function edit(call: Call, dialog: Dialog, minutes: number): void {
  need(call, isPrivate(dialog) ? RS.QAllowEditSelfPrivateMessages : RS.QAllowEditSelfConfMessages);
  const { hub, client, data } = call;
  const message = existing(call, dialog, data.int("ID"));
  const fresh = Date.now() - message.time <= minutes * 60_000;
  if (message.author !== client.uin || message.type !== msgType.TEXT || !fresh || !data.text("Msg")) {
    throw new Refusal(ACCESS_DENIED);
  }
  changeText(hub, dialog, client.uin, message.idx, data.text("Msg"));
}

function remove(call: Call, dialog: Dialog): void {
  need(call, isPrivate(dialog) ? RS.QAllowRemovePrivateMessages : RS.QAllowRemoveConfMessages);
  eraseMessage(call.hub, dialog, call.client.uin, existing(call, dialog, call.data.int("Idx")).idx);
}

function setReaction(call: Call): void {
  const { hub, client, data } = call;
  const dialog = placeOf(call, data.int("Place"), data.int("ID"));
  need(call, isPrivate(dialog) ? RS.QAllowPrivateReactions : RS.QAllowConfReactions);
  const code = data.text("What").toUpperCase();
  if (code && !/^[0-9A-F]{2,8}$/.test(code)) throw new Refusal(ACCESS_DENIED);
  react(hub, dialog, client.uin, existing(call, dialog, data.int("Idx")).idx, code);
}

/** Types that can't be forwarded: signals, notifications, and formats that only older clients send. */
const NOT_FORWARDABLE = new Set<number>([
  0, 2, 3, 4, 12, 13, 14, 15, 16, 17, 18, 19, 20, 22, 23, 28, 29, 30, 32, 37, 38, 39, 40, 48, 49, 51, 52, 53, 54, 55,
  56, 57, 60, 61, 62, 63, 64, 65,
]);

/** Clients show the errors from this number to 416 as a toast. */
const FORWARD_FAILED = 412;

interface Target {
  Place?: unknown;
  ID?: unknown;
}

/** Forwards messages to several dialogs. A message that was forwarded before keeps its original author and source. */
function forward(call: Call): void {
  const { hub, store, client, data } = call;
  const source = placeOf(call, data.int("Place"), data.int("ID"));
  need(call, isPrivate(source) ? RS.QAllowForwardMessagesPrivate : RS.QAllowForwardMessages);
  const bodies = data
    .ints("IDList")
    .map((idx) => messageOf(store, source.id, idx))
    .filter((message) => message && message.mod !== msgMods.DELETED && !NOT_FORWARDABLE.has(message.type))
    .map((message) => forwardBody(source, message as Message, client.uin));
  const targets = data.object("To");
  for (const target of Array.isArray(targets) ? (targets as Target[]) : []) {
    const dialog = placeOf(call, Number(target.Place), Number(target.ID));
    for (const body of bodies) post(hub, dialog, client.uin, msgType.FORWARD, body);
    const comment = data.text("Comment");
    if (comment) post(hub, dialog, client.uin, msgType.TEXT, comment);
  }
}

function forwardBody(source: Dialog, message: Message, reader: number): string {
  if (message.type === msgType.FORWARD) return message.text;
  const peer = source.low === reader ? source.high : source.low;
  return JSON.stringify({
    Schema: 1,
    AuthorUIN: message.author,
    SourcePlace: isPrivate(source) ? whereType.PRIVATE : whereType.CONFERENCE,
    SourceID: isPrivate(source) ? peer : source.id,
    SourceName: source.name,
    SourceConfType: source.kind,
    Original: {
      MsgType: message.type,
      Msg: message.text,
      Idx: message.idx,
      dtUTC: utcText(message.time),
      UINTo: isPrivate(source) ? (message.author === source.low ? source.high : source.low) : 0,
    },
  });
}

export function messageCommands(editMinutes: number): Commands {
  return {
    [CMD.cs_try_to_change_private_message]: (call) => edit(call, myPrivate(call, call.data.int("UIN")), editMinutes),
    [CMD.cs_try_to_change_conf_message]: (call) => edit(call, myConference(call, call.data.int("UID")), editMinutes),
    [CMD.cs_delete_private_message]: (call) => remove(call, myPrivate(call, call.data.int("UINWith"))),
    [CMD.cs_moder_delete_conf_message]: (call) => remove(call, myConference(call, call.data.int("UID"))),
    [CMD.cs_set_reaction]: setReaction,
    [CMD.cs_make_forward]: (call) => {
      try {
        forward(call);
      } catch (error) {
        throw error instanceof Refusal ? new Refusal(FORWARD_FAILED) : error;
      }
    },
  };
}
