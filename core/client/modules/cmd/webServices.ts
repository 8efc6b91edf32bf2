import type { WebServices } from "./channelRecords.ts";

/** The web services of a server that has not told where they are. */
export const defaultWebServices: Readonly<WebServices> = {
  AliasAdmin: "admin",
  AliasAPI: "API",
  AliasChat: "chat",
  AliasFiles: "files",
  AliasForum: "forum",
  AliasKanban: "kanban",
  LobbyEnable: true,
  ForumEnable: true,
  KanbanEnable: true,
  ChatEnable: true,
  AdminEnable: true,
};
