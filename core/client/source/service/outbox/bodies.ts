/** What is sent: the body and type of a message, made of the text that somebody wrote. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
  readBundle,
  readFileBody,
  readLink,
  readReply,
  readSourceCode,
  readTextModify,
  readYouTubeLink,
} from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { authorOf, type ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

const { ANY_LINK, FORWARD, REPLY, TEXT, TEXT_MODIFY, YOUTUBE_LINK } = CMD.msgType;
const { AUDIO, BUNDLE_FILES, EXCEL_NEW, FILE_NEW, IMAGE_NEW, SOURCE_CODE, VIDEO } = CMD.msgType;

export interface Body {
  Msg: string;
  MsgType: SentType;
}

export function bodyOf(text: string): Body {
  const isAddress = /^(?:https?:\/\/|www\.)/i.test(text) && ovService.CheckLink(text);
  return isAddress ? { Msg: JSON.stringify({ Link: text, Desc: text }), MsgType: ANY_LINK } : plainBody(text);
}

/** An address is a text like any other. */
export function plainBody(text: string): Body {
  return { Msg: withReturns(text), MsgType: TEXT };
}

/** Lines end on their way as on Windows. */
export function withReturns(text: string): string {
  return text.replace(/\r?\n/g, "\r\n");
}

/** Quotes the message that is answered. */
export function replyTo(message: ChatMessageRecord, text: string): Body {
  const Original = quote(message);
  return { Msg: JSON.stringify({ Original, Reply: { Msg: withReturns(text), MsgType: TEXT } }), MsgType: REPLY };
}

function quote(message: ChatMessageRecord): object {
  const isConference = message.UID !== undefined;
  const { Idx, Msg, MsgType } = message;
  // The time of a private message is kept as local time alone.
  const dtUTC = isConference ? message.dtUTC : ovService.utcTime(message.dt, true);
  const forwarded = MsgType === FORWARD ? ovService.parseForwardContainer(Msg) : null;
  const said = forwarded
    ? { ...forwarded.Original, UIN: forwarded.AuthorUIN }
    : { Msg, MsgType, UIN: authorOf(message) };
  const answer = said.MsgType === REPLY ? readReply(said.Msg) : null;
  // In a conference, other clients may show what the quoted answer answers. Further back, each would be twice as long as the last.
  const isWhole = (isConference || forwarded) && answer?.Original?.MsgType !== REPLY;
  const words = isWhole ? undefined : answer?.Reply?.Msg;
  return { UIN: said.UIN, Msg: words ?? said.Msg, Idx, MsgType: words === undefined ? said.MsgType : TEXT, dtUTC };
}

/** The index of a message where its author wrote it. */
export function originalIndex({ Idx, Msg, MsgType }: ChatMessageRecord): number {
  return (MsgType === FORWARD && ovService.parseForwardContainer(Msg)?.Original.Idx) || Idx;
}

const asItIs = (body: string) => body;
const fileIn = (body: string) => readFileBody(body)?.Hash || undefined;

/** What somebody wrote to make a message, or the name of the file in it: the server may write its record anew. */
const contents = {
  [TEXT]: asItIs,
  [FORWARD]: asItIs,
  [REPLY]: (body: string) => readReply(body)?.Reply?.Msg,
  [ANY_LINK]: (body: string) => readLink(body)?.Link,
  // The server makes it of the address of a video.
  [YOUTUBE_LINK]: (body: string) => readYouTubeLink(body)?.Link,
  [TEXT_MODIFY]: (body: string) => readTextModify(body)?.MsgNew,
  [SOURCE_CODE]: (body: string) => readSourceCode(body)?.Msg,
  [BUNDLE_FILES]: (body: string) => readBundle(body)?.BundleID || undefined,
  [AUDIO]: fileIn,
  [EXCEL_NEW]: fileIn,
  [FILE_NEW]: fileIn,
  [IMAGE_NEW]: fileIn,
  [VIDEO]: fileIn,
};

/** By its content the outbox knows a message again: whoever sends a new type of them gives it a row above. */
type SentType = keyof typeof contents;

export function contentOf({ Msg, MsgType }: Pick<ChatMessageRecord, "Msg" | "MsgType">): string {
  return contents[MsgType as SentType]?.(Msg) ?? Msg;
}
