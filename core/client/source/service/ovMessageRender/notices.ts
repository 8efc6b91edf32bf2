/** Notices in a conversation: a user was invited, a call has started, a task was moved. */

import { CMD } from "../../../modules/cmd/cmd.ts";
import { nameInText } from "../../../modules/ovtools/ovRenderer/authors.ts";
import { markupText } from "../../../modules/ovtools/ovRenderer/drawing.ts";
import {
  type MediaConfNotice,
  readCallAttempt,
  readConfInvited,
  readForumNotify,
  readKanbanNotify,
  readMediaConf,
} from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { authorOf, type ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { isOfKind, type TypesOf } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawMessage } from "../../../modules/ovtools/ovRenderer/ovMessageParser.ts";
import { drawPlainText, paragraphs } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { fillMarkup, type Markup, markup } from "../../ui/markup.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import { dateAndTime, drawTime, type Item, type Timed } from "./items.ts";
import type { Surroundings } from "./nodes.ts";
import type { NotificationContent } from "./notify.ts";

export interface DrawnNotice {
  html: Markup;
  icon?: string;
  /** The text of the notification. Without it the user isn't notified. */
  notification?: Pick<NotificationContent, "text" | "title">;
}

type Names = Pick<Surroundings, "getDisplayName">;
type NoticeDrawer = (message: ChatMessageRecord, names: Names) => DrawnNotice | null;

/** Returns null if there is nothing to show for the event. */
export function drawNotice(message: ChatMessageRecord, names: Names): DrawnNotice | null {
  const { MsgType, Text, Msg } = message;
  return isOfKind(MsgType, "notice") ? notices[MsgType](message, names) : withNotification(noticeText(Text ?? Msg));
}

export function noticeText(text: string): Markup {
  return drawPlainText(paragraphs(text));
}

function withNotification(html: Markup, icon?: string): DrawnNotice {
  return { html, notification: { text: html }, ...(icon && { icon }) };
}

/** Of more invited users only the number is shown. */
const maxNames = 50;

const invited: NoticeDrawer = ({ Msg, Nick }, { getDisplayName }) => {
  const users = readConfInvited(Msg)?.UINS ?? [];
  const isMe = users.length === 1 && ovService.IM(users[0]);
  const names = users.slice(0, maxNames).map((uin, i) => markup`${i > 0 && ", "}${nameInText(uin, getDisplayName)}`);
  if (users.length > maxNames) names.push(markup` … (${users.length})`);
  const line = isMe ? text("conf.invitedMe") : fillMarkup(text("conf.invited"), names);
  return withNotification(markup`${Nick && markup`<b>${Nick}</b>: `}${line}`, "fa-user-plus");
};

const callAttempt: NoticeDrawer = ({ Msg }, { getDisplayName }) => {
  const call = readCallAttempt(Msg);
  const [from, to] = [call?.UINFrom, call?.UINTo].map((uin) => nameInText(uin ?? 0, getDisplayName));
  const who = call && markup`:   ${from}  ➜  ${to}`;
  return withNotification(markup`${text("call.attempt")}${who}`, "fa-phone");
};

/** The texts for voice and for video conferences. */
const { MEDIA_CONF_START, MEDIA_CONF_CLOSE, MEDIA_CONF_JOIN, MEDIA_CONF_LEAVE } = CMD.msgType;
const mediaConfTexts: Record<number, [voice: TextKey, video: TextKey]> = {
  [MEDIA_CONF_START]: ["mediaConf.voiceStarted", "mediaConf.videoStarted"],
  [MEDIA_CONF_CLOSE]: ["mediaConf.voiceEnded", "mediaConf.videoEnded"],
  [MEDIA_CONF_JOIN]: ["mediaConf.voiceJoined", "mediaConf.videoJoined"],
  [MEDIA_CONF_LEAVE]: ["mediaConf.voiceLeft", "mediaConf.videoLeft"],
};

const mediaConference: NoticeDrawer = (message, { getDisplayName }) => {
  const body = readMediaConf(message.Msg);
  const { VOICE, VIDEO } = ovConst.mediaConf;
  if (body?.Type !== VOICE && body?.Type !== VIDEO) return null;
  const [voice, video] = mediaConfTexts[message.MsgType as number] ?? [
    "mediaConf.voiceStarted",
    "mediaConf.videoStarted",
  ];
  const isEnd = message.MsgType === MEDIA_CONF_CLOSE;
  const about = isEnd ? ovService.MyFormatTime(body.Duration) : nameInText(authorOf(message), getDisplayName);
  const html = fillMarkup(text(body.Type === VOICE ? voice : video), about);
  const icon = body.Type === VOICE ? "fa-microphone" : "fa-video-camera";
  return withNotification(isEnd ? markup`<span title="${members(body, getDisplayName)}">${html}</span>` : html, icon);
};

/** A line for each member with their duration; the organizer has a star. */
function members({ Users }: MediaConfNotice, getDisplayName: Names["getDisplayName"]): string {
  return Users.map(({ UIN, Invoker, Duration }) => {
    return `${Invoker ? "★ " : ""}${getDisplayName(UIN)} ${ovService.MyFormatTime(Duration)}`;
  }).join("\n");
}

function body(message: ChatMessageRecord, { getDisplayName }: Names): Markup {
  const uin = authorOf(message);
  return drawMessage(message, { msgIdx: message.Idx, uin, nick: message.Nick ?? "", getDisplayName }).html;
}

const kanban: NoticeDrawer = (message, names) => {
  const task = readKanbanNotify(message.Msg);
  if (!task?.TaskName) return null;
  return {
    html: body(message, names),
    icon: "fa-trello",
    notification: { text: `KANBAN: ${task.TaskName}`, title: task.DisplayName },
  };
};

const forum: NoticeDrawer = (message, names) => {
  const post = readForumNotify(message.Msg);
  if (!post?.Topic) return null;
  return { html: body(message, names), icon: "fa-comments-o", notification: { text: "", title: post.DisplayName } };
};

const types = CMD.msgType;

const notices: Record<TypesOf<"notice">, NoticeDrawer> = {
  [types.CONF_BAN]: ({ Msg }) => ({ html: noticeText(Msg), icon: "fa-ban" }),
  [types.CONF_INVITED]: invited,
  [types.HISTORY_REMOVED]: () => withNotification(markupText("conf.cleared")),
  [types.MEDIA_CALL_START]: callAttempt,
  [MEDIA_CONF_START]: mediaConference,
  [MEDIA_CONF_CLOSE]: mediaConference,
  [MEDIA_CONF_JOIN]: mediaConference,
  [MEDIA_CONF_LEAVE]: mediaConference,
  [types.PRIVATE_REDIRECT]: (message, names) => withNotification(body(message, names), "fa-random"),
  [types.KANBAN_NOTIFY]: kanban,
  [types.FORUM_NOTIFY]: forum,
};

interface NoticePlace extends Timed {
  uin: number;
  /** The id of the element. Only needed if the notice can be changed later. */
  id?: string | false;
  index?: number | undefined;
}

export function noticeItem({ html, icon = "fa-bullhorn" }: DrawnNotice, place: NoticePlace): Item {
  const { uin, id, index } = place;
  const moment = dateAndTime(place);
  return {
    post: { uin, name: "", ...moment, joins: false, noHeader: true },
    draw: () => markup`<div class="ov-notice _messagesFontSize" uin="${uin}"${id && markup` id="${id}" Idx="${index}"`}><i
      class="fa ${icon}"></i><span class="messageText">${html}</span>${drawTime(moment)}</div>`,
  };
}
