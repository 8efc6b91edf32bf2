/** Draws messages that the server writes about events elsewhere: tasks, the forum, broadcasts and redirects. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { fillMarkup, type Markup, type MarkupValue, markup } from "../../../source/ui/markup.ts";
import { type TextKey, text } from "../../../source/ui/texts.ts";
import { ovService } from "../ovService/ovServices.ts";
import { nameInText } from "./authors.ts";
import { type Drawer, markupText } from "./drawing.ts";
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
const kanbanTexts: Record<number, [text: TextKey, values: (body: KanbanNotifyBody) => MarkupValue[]]> = {
  [events.TASK_ADDED]: ["task.added", (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.TASK_PERFORMER_CHANGED]: ["task.added", (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.COMMENT_ADDED]: ["task.commented", (body) => [linked(body.TaskName), linked(body.Comment)]],
  [events.TASK_MOVED]: ["task.moved", (body) => [linked(body.TaskName), `${body.OldStageName} > ${body.StageName}`]],
  [events.TASK_CHANGED]: ["task.changed", (body) => [linked(body.TaskName), linked(body.Description)]],
  [events.TASK_DELETED]: [
    "task.deleted",
    (body) => [linked(body.TaskName), linked(body.Description), body.ProjectName],
  ],
  [events.PROJECT_CLOSED]: ["task.projectClosed", (body) => [body.ProjectName]],
};

const linked = drawPlainText;

export const drawKanban: Drawer = ({ Msg }) => {
  const body = readKanbanNotify(Msg);
  const row = body && kanbanTexts[body.What];
  if (!row) return { html: drawRaw(Msg) };
  const comment = body.What === events.COMMENT_ADDED ? body.CommentID : undefined;
  const address = ovService.createKanbanLink(body.ProjectID, body.TaskID, comment);
  const template = text(row[0]).replace("<br><br>", "<br>");
  return { html: fillMarkup(template, address, body.DisplayName, ...row[1](body)) };
};

export const drawForum: Drawer = ({ Msg }) => {
  const body = readForumNotify(Msg);
  if (!body) throw new Error("A forum notice without a body");
  const isNew = body.What === ovConst.ForumNotify.POST_CREATED;
  const address = `${ovService.getLocalHostPath()}/${ovConst.pathAliases.AliasForum}/#${body.Path}`;
  return {
    html: markup`<div>${markupText(isNew ? "forum.newPost" : "forum.changedPost")} ${body.DisplayName}</div>
      <div>${markupText("forum.topic")}${body.Topic}</div>
      <a href="${address}" target="_blank">${markupText("forum.open")}</a>`,
  };
};

export const drawRedirect: Drawer = ({ Msg }) => {
  const body = readRedirect(Msg);
  if (!body) throw new Error("A redirect without a body");
  const { DisplayName, DisplayNameFrom, DisplayNameTo } = body;
  if (ovService.IM(body.UIN)) return { html: markupText("redirect.me", DisplayNameTo, DisplayNameFrom) };
  if (ovService.IM(body.UINFrom)) return { html: markupText("redirect.byMe", DisplayName, DisplayNameTo) };
  if (ovService.IM(body.UINTo)) return { html: markupText("redirect.toMe", DisplayName, DisplayNameFrom) };
  return { html: markupText("redirect.others", DisplayName, DisplayNameFrom, DisplayNameTo) };
};

export const drawConfCreated: Drawer = ({ Msg }) => {
  const body = readConfCreated(Msg);
  if (!body) throw new Error("A new conference without a body");
  const { Name, Topic, JoinUsers } = body;
  if (!JoinUsers.length) return { html: markupText("conf.created", Name, Topic) };
  return { html: markupText("conf.createdWith", Name, Topic, JoinUsers.length, truncate(JoinUsers.join(", "))) };
};

export const drawBroadcastNotify: Drawer = ({ Msg }, { getDisplayName }) => {
  const body = readBroadcastNotify(Msg);
  if (!body) throw new Error("A broadcast notice without a body");
  const { ID, TotalCount, ReadCount, UIN } = body;
  const reader = markup`${nameInText(UIN, getDisplayName)} (UIN: ${UIN})`;
  return { html: markupText("broadcast.readBy", ID, TotalCount, ReadCount, reader) };
};

/** The number of the action that opens the user's own contacts. */
export const openPersonalContacts = 19;

export const drawAction: Drawer = ({ Msg }) => {
  if (readAction(Msg)?.ActionIdx !== openPersonalContacts) return { html: drawRaw(Msg) };
  const icon = ovService.insertIco("fa-bolt");
  return {
    html: markup`<a href="#" action="${openPersonalContacts}" class="_openAction">${icon} ${markupText("contacts.openPersonal")}</a>`,
  };
};

export const drawGuestInvite: Drawer = ({ Msg }) => {
  return { html: markup`${markupText("guest.invited")} ${linked(readGuestInvite(Msg)?.Link ?? Msg)}` };
};

/** Links to folders in the server's file area. */
export const drawPublicFolder: Drawer = () => ({ html: folder(ovConst.ftpPublic, "area.public") });
export const drawPersonalFolder: Drawer = (_, { uin }) => ({
  html: folder(`${ovConst.ftpPersonal}${uin}`, "area.personal"),
});

function folder(address: string, text: TextKey): Markup {
  return markup`<a href="${address}" class="__ftpFolder__">${markupText(text)}</a>`;
}
