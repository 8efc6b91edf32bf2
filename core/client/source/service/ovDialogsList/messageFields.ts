import { CMD } from "../../../modules/cmd/cmd.ts";
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { readMultilang, readReply, readTextModify } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";

const { msgMods, msgType } = CMD;
const previewLength = 50;

/** A message as the server sends it, with its numbers as numbers. Without an index it is none. */
export function messageFrom(source: unknown): ChatMessageRecord | undefined {
  const record = (ovService.isObject(source) ? source : {}) as PlainRecord;
  const Idx = wholeNumber(record.Idx ?? record.MsgIdx);
  if (!Idx) {
    console.warn("A message without an index is left out");
    return undefined;
  }
  return {
    ...record,
    Idx,
    Msg: ovService.ObjToString(record.Msg ?? ""),
    MsgType: (wholeNumber(record.MsgType) ?? msgType.TEXT) as MessageType,
    Mod: wholeNumber(record.Mod) ?? 0,
    dt: ovService.utcTime(record),
  };
}

/** The messages of a page of history: a list, or its JSON text. */
export function messagesOf(page: unknown): ChatMessageRecord[] {
  // Such texts may hold the line ends of the messages as they are.
  const list = typeof page === "string" ? ovService.StringToObj(page.replaceAll("\r\n", "\\r\\n")) : page;
  if (!Array.isArray(list)) return [];
  return list.map(messageFrom).filter((message) => message !== undefined);
}

/**
 * Keeps a message, as JSON text, for whoever answers to it. An edit changes the message that it names, so that the answer
 * quotes what stands there now.
 */
export function keepMessage(messages: Map<number, string>, message: ChatMessageRecord): void {
  messages.set(message.Idx, JSON.stringify(message));
  const edit = message.MsgType === msgType.TEXT_MODIFY ? readTextModify(message.Msg) : null;
  const edited = edit && messages.get(edit.Idx);
  if (!edited) return;
  const Mod = msgMods.MODIFIED;
  messages.set(edit.Idx, JSON.stringify({ ...(JSON.parse(edited) as ChatMessageRecord), Msg: edit.MsgNew, Mod }));
}

/** What a list shows of a message: of an answer its own text, of several languages the user's. */
export function previewOf({ MsgType, Msg }: ChatMessageRecord): string {
  let text: string | null | undefined;
  if (MsgType === msgType.REPLY) text = readReply(Msg)?.Reply?.Msg;
  if (MsgType === msgType.MULTILANG) text = readMultilang(Msg);
  return (text ?? Msg).slice(0, previewLength);
}

export function wholeNumber(value: unknown): number | undefined {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? undefined : number;
}

export function isMe(uin: unknown): boolean {
  return Number(uin) === Number(ovConst.UserInfo.UIN);
}
