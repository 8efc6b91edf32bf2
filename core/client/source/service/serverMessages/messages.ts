/** Readers for chat messages, both live and in pages of history. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
  flag,
  listOf,
  name,
  number,
  optional,
  optionalNumber,
  readRecord,
  recordOf,
  text,
} from "../../../modules/ovtools/other/fields.ts";
import { readReactions } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

const readFields = recordOf({
  MsgType: (value) => (optionalNumber(value) ?? CMD.msgType.TEXT) as MessageType,
  Msg: (value) => ovService.ObjToString(value ?? ""),
  Text: optional(text),
  Mod: number,
  UINFrom: optionalNumber,
  UINTo: optionalNumber,
  UIN: optionalNumber,
  UID: optionalNumber,
  Nick: optional(name),
  dtUTC: optional(text),
  Reactions: optional(readReactions),
  StateFrom: optionalNumber,
  StateTo: optionalNumber,
  Sex: optionalNumber,
  DlgIdx: optionalNumber,
  showNotify: optional(flag),
});

/** Returns null for a record without an index. */
export function readMessage(source: unknown): ChatMessageRecord | null {
  const record = readRecord(source) ?? {};
  const Idx = number(record.Idx ?? record.MsgIdx);
  if (!Idx) {
    console.warn("A message without an index is left out");
    return null;
  }
  const fields = readFields(record);
  return { ...fields, Idx, dt: ovService.utcTime({ ...fields, dt: text(record.dt) }) };
}

const readList = listOf(readMessage);

/** Reads a page of history: a list, or its JSON text, which may contain unescaped line ends. */
export const readMessages = (page: unknown): ChatMessageRecord[] =>
  readList(typeof page === "string" ? ovService.StringToObj(page.replaceAll("\r\n", "\\r\\n")) : page);
