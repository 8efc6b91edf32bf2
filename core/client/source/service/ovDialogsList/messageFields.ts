import { CMD } from "../../../modules/cmd/cmd.ts";
import { readMultilang, readReply } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";

const { msgType } = CMD;
const previewLength = 50;

/** What a list shows of a message: of an answer its own text, of several languages the user's. */
export function previewOf({ MsgType, Msg }: ChatMessageRecord): string {
  let text: string | null | undefined;
  if (MsgType === msgType.REPLY) text = readReply(Msg)?.Reply?.Msg;
  if (MsgType === msgType.MULTILANG) text = readMultilang(Msg);
  return (text ?? Msg).slice(0, previewLength);
}
