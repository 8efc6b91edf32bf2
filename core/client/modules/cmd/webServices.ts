import type { WebServices } from "./channelRecords.ts";

/** Used for servers that haven't sent the paths of their web services. */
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
