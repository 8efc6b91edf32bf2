import { CMD } from "../../../modules/cmd/cmd.ts";
import { readMultilang, readReply } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { cutText } from "../../ui/markup.ts";

const { msgType } = CMD;
const previewLength = 50;

/**
 * Returns the preview of a message for lists: of a reply only its own text, of a multilingual message the user's
 * language.
 */
export function previewOf({ MsgType, Msg }: ChatMessageRecord): string {
  let text: string | null | undefined;
  if (MsgType === msgType.REPLY) text = readReply(Msg)?.Reply?.Msg;
  if (MsgType === msgType.MULTILANG) text = readMultilang(Msg);
  return cutText(text ?? Msg, previewLength);
}
