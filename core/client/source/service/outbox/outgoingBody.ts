/** Builds the body and type of outgoing messages from what the user has typed. */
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

export interface OutgoingBody {
  Msg: string;
  MsgType: SendableType;
}

export function createBody(text: string): OutgoingBody {
  const isAddress = /^(?:https?:\/\/|www\.)/i.test(text) && ovService.CheckLink(text);
  return isAddress ? { Msg: JSON.stringify({ Link: text, Desc: text }), MsgType: ANY_LINK } : createTextBody(text);
}

/** Unlike `createBody`, keeps a link as plain text. */
export function createTextBody(text: string): OutgoingBody {
  return { Msg: toCrlf(text), MsgType: TEXT };
}

/** The protocol uses CRLF line ends. */
export function toCrlf(text: string): string {
  return text.replace(/\r?\n/g, "\r\n");
}

export function createReplyBody(message: ChatMessageRecord, text: string): OutgoingBody {
  const Original = quoteMessage(message);
  return { Msg: JSON.stringify({ Original, Reply: { Msg: toCrlf(text), MsgType: TEXT } }), MsgType: REPLY };
}

function quoteMessage(message: ChatMessageRecord): object {
  const isConference = message.UID !== undefined;
  const { Idx, Msg, MsgType } = message;
  // Private messages carry their local time only.
  const dtUTC = isConference ? message.dtUTC : ovService.utcTime(message.dt, true);
  const forwarded = MsgType === FORWARD ? ovService.parseForwardContainer(Msg) : null;
  const quoted = forwarded
    ? { ...forwarded.Original, UIN: forwarded.AuthorUIN }
    : { Msg, MsgType, UIN: authorOf(message) };
  const quotedReply = quoted.MsgType === REPLY ? readReply(quoted.Msg) : null;
  // In a conference, other clients may show one nested quote. With deeper ones, each reply would be twice as long as
  // the last.
  const keepsNestedQuote = (isConference || forwarded) && quotedReply?.Original?.MsgType !== REPLY;
  const replyText = keepsNestedQuote ? undefined : quotedReply?.Reply?.Msg;
  return {
    UIN: quoted.UIN,
    Msg: replyText ?? quoted.Msg,
    Idx,
    MsgType: replyText === undefined ? quoted.MsgType : TEXT,
    dtUTC,
  };
}

/** The index that a message has in the dialog in which it was written. */
export function originalIndex({ Idx, Msg, MsgType }: ChatMessageRecord): number {
  return (MsgType === FORWARD && ovService.parseForwardContainer(Msg)?.Original.Idx) || Idx;
}

const wholeBody = (body: string) => body;
const fileHash = (body: string) => readFileBody(body)?.Hash || undefined;

/**
 * What identifies a message when the server sends it back: the typed text, or the hash of the file. The server may
 * rewrite the rest of the body.
 */
const contentReaders = {
  [TEXT]: wholeBody,
  [FORWARD]: wholeBody,
  [REPLY]: (body: string) => readReply(body)?.Reply?.Msg,
  [ANY_LINK]: (body: string) => readLink(body)?.Link,
  // The server turns links to videos into this type.
  [YOUTUBE_LINK]: (body: string) => readYouTubeLink(body)?.Link,
  [TEXT_MODIFY]: (body: string) => readTextModify(body)?.MsgNew,
  [SOURCE_CODE]: (body: string) => readSourceCode(body)?.Msg,
  [BUNDLE_FILES]: (body: string) => readBundle(body)?.BundleID || undefined,
  [AUDIO]: fileHash,
  [EXCEL_NEW]: fileHash,
  [FILE_NEW]: fileHash,
  [IMAGE_NEW]: fileHash,
  [VIDEO]: fileHash,
};

/** The outbox recognises a message by its content, so a new type of message needs a row above. */
type SendableType = keyof typeof contentReaders;

export function contentOf({ Msg, MsgType }: Pick<ChatMessageRecord, "Msg" | "MsgType">): string {
  return contentReaders[MsgType as SendableType]?.(Msg) ?? Msg;
}
