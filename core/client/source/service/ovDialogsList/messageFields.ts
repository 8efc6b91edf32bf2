import { CMD } from "../../../modules/cmd/cmd.ts";
import { readMultilang, readReply } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

const { msgType } = CMD;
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
