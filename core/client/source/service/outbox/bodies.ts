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
import {
  authorOf,
  type ChatMessageRecord,
  type MessageType,
} from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";

const { ANY_LINK, FORWARD, REPLY, TEXT, TEXT_MODIFY, YOUTUBE_LINK } = CMD.msgType;
const { AUDIO, BUNDLE_FILES, EXCEL_NEW, FILE_NEW, IMAGE_NEW, SOURCE_CODE, VIDEO } = CMD.msgType;

export interface Body {
  Msg: string;
  MsgType: MessageType;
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

/** The text that was written to make this message, or the name of the file in it: the server may write its record anew. */
export function contentOf({ Msg, MsgType }: Body): string {
  switch (MsgType) {
    case REPLY:
      return readReply(Msg)?.Reply?.Msg ?? Msg;
    case ANY_LINK:
      return readLink(Msg)?.Link ?? Msg;
    case YOUTUBE_LINK:
      // The server makes it of the address of a video.
      return readYouTubeLink(Msg)?.Link ?? Msg;
    case TEXT_MODIFY:
      return readTextModify(Msg)?.MsgNew ?? Msg;
    case SOURCE_CODE:
      return readSourceCode(Msg)?.Msg ?? Msg;
    case BUNDLE_FILES:
      return readBundle(Msg)?.BundleID || Msg;
    case AUDIO:
    case EXCEL_NEW:
    case FILE_NEW:
    case IMAGE_NEW:
    case VIDEO:
      return readFileBody(Msg)?.Hash || Msg;
    default:
      return Msg;
  }
}
