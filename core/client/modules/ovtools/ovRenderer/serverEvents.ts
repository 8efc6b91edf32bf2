/** Draws messages that the server writes about events elsewhere: tasks, the forum, broadcasts and redirects. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { fillMarkup, type Markup, type MarkupValue, markup } from "../../../source/ui/markup.ts";
import type { CommonTextNumber } from "../ovService/base/texts.ts";
import { ovService } from "../ovService/ovServices.ts";
import { nameInText } from "./authors.ts";
import { type Drawer, numberedText } from "./drawing.ts";
import { drawRaw, truncate } from "./longTexts.ts";
import {
  type KanbanNotifyBody,
  readAction,
  readBroadcastNotify,
  readConfCreated,
  readForumNotify,
  readGuestInvite,
  readKanbanNotify,
  readRedirect,
} from "./messageBodies.ts";
import { drawPlainText } from "./textMarkup.ts";

const events = ovConst.KanbanEvents;

/** The text of each event, and the values that follow the task's address and the user's name in it. */
const kanbanTexts: Record<number, [text: CommonTextNumber, values: (body: KanbanNotifyBody) => MarkupValue[]]> = {
  [events.TASK_ADDED]: [1988, (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.TASK_PERFORMER_CHANGED]: [1988, (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.COMMENT_ADDED]: [1989, (body) => [linked(body.TaskName), linked(body.Comment)]],
  [events.TASK_MOVED]: [1990, (body) => [linked(body.TaskName), `${body.OldStageName} > ${body.StageName}`]],
  [events.TASK_CHANGED]: [1991, (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.TASK_DELETED]: [1992, (body) => [linked(body.TaskName), linked(body.Description), body.ProjectName]],
  [events.PROJECT_CLOSED]: [1993, (body) => [body.ProjectName]],
};

const linked = drawPlainText;

export const drawKanban: Drawer = ({ Msg }) => {
  const body = readKanbanNotify(Msg);
  const row = body && kanbanTexts[body.What];
  if (!row) return { html: drawRaw(Msg) };
  const comment = body.What === events.COMMENT_ADDED ? body.CommentID : undefined;
  const address = ovService.createKanbanLink(body.ProjectID, body.TaskID, comment);
  const template = ovService.Lang({ id: row[0], from: "common" }).replace("<br><br>", "<br>");
  return { html: fillMarkup(template, address, body.DisplayName, ...row[1](body)) };
};

export const drawForum: Drawer = ({ Msg }) => {
  const body = readForumNotify(Msg);
  if (!body) throw new Error("A forum notice without a body");
  const isNew = body.What === ovConst.ForumNotify.POST_CREATED;
  const address = `${ovService.getLocalHostPath()}/${ovConst.pathAliases.AliasForum}/#${body.Path}`;
  return {
    html: markup`<div>${numberedText(isNew ? 1994 : 1995)} ${body.DisplayName}</div>
      <div>${numberedText(1996)}${body.Topic}</div>
      <a href="${address}" target="_blank">${numberedText(1997)}</a>`,
  };
};

export const drawRedirect: Drawer = ({ Msg }) => {
  const body = readRedirect(Msg);
  if (!body) throw new Error("A redirect without a body");
  const { DisplayName, DisplayNameFrom, DisplayNameTo } = body;
  if (ovService.IM(body.UIN)) return { html: numberedText(615, DisplayNameTo, DisplayNameFrom) };
  if (ovService.IM(body.UINFrom)) return { html: numberedText(616, DisplayName, DisplayNameTo) };
  if (ovService.IM(body.UINTo)) return { html: numberedText(617, DisplayName, DisplayNameFrom) };
  return { html: numberedText(2049, DisplayName, DisplayNameFrom, DisplayNameTo) };
};

export const drawConfCreated: Drawer = ({ Msg }) => {
  const body = readConfCreated(Msg);
  if (!body) throw new Error("A new conference without a body");
  const { Name, Topic, JoinUsers } = body;
  if (!JoinUsers.length) return { html: numberedText(2243, Name, Topic) };
  return { html: numberedText(2242, Name, Topic, JoinUsers.length, truncate(JoinUsers.join(", "))) };
};

export const drawBroadcastNotify: Drawer = ({ Msg }, { getDisplayName }) => {
  const body = readBroadcastNotify(Msg);
  if (!body) throw new Error("A broadcast notice without a body");
  const { ID, TotalCount, ReadCount, UIN } = body;
  const reader = markup`${nameInText(UIN, getDisplayName)} (UIN: ${UIN})`;
  return { html: numberedText(643, ID, TotalCount, ReadCount, reader) };
};

/** The number of the action that opens the user's own contacts. */
export const openPersonalContacts = 19;

export const drawAction: Drawer = ({ Msg }) => {
  if (readAction(Msg)?.ActionIdx !== openPersonalContacts) return { html: drawRaw(Msg) };
  const icon = ovService.insertIco("fa-bolt");
  return {
    html: markup`<a href="#" action="${openPersonalContacts}" class="_openAction">${icon} ${numberedText(767)}</a>`,
  };
};

export const drawGuestInvite: Drawer = ({ Msg }) => {
  return { html: markup`${numberedText(732)} ${linked(readGuestInvite(Msg)?.Link ?? Msg)}` };
};

/** Links to folders in the server's file area. */
export const drawPublicFolder: Drawer = () => ({ html: folder(ovConst.ftpPublic, 652) });
export const drawPersonalFolder: Drawer = (_, { uin }) => ({ html: folder(`${ovConst.ftpPersonal}${uin}`, 653) });

function folder(address: string, text: CommonTextNumber): Markup {
  return markup`<a href="${address}" class="__ftpFolder__">${numberedText(text)}</a>`;
}
