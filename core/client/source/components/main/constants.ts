/** Frames and tools by name: a unit answers the events "show" and "hide" followed by its value here. */
export const chatAliases = {
  Login: "Login",
  Main: "Main",
  ChatWrapper: "ChatWrapper",
  ChatFrame: "ChatFrame",
  WebinarPanel: "WebinarPanel",
  ConfUserList: "ConfUserList",
  MediaConfUsers: "MediaConfUsers",
  UserProfile: "UserProfile",
  Files: "Files",
  CommonContacts: "CommonContacts",
  PersonalContacts: "PersonalContacts",
  Dialogs: "Dialogs",
  PrivateConfs: "PrivateConfs",
  PrivateInfo: "PrivateInfo",
  ServerManager: "ServerManager",
  ConfManager: "ConfManager",
  MainMenu: "MainMenu",
  Kanban: "Kanban",
  Admin: "Admin",
  BBS: "BBS",
  CommonFiles: "CommonFiles",
  HistoryDialogs: "HistoryDialogs",
  ViewLogs: "ViewLogs",
  ReceiveFiles: "ReceiveFiles",
  Settings: "Settings",
  Broadcast: "Broadcast",
  SendBroadcast: "SendBroadcast",
  HistoryBroadcast: "HistoryBroadcast",
  Update: "Update",
  Forum: "Forum",
  Search: "Search",
  HistorySearch: "HistorySearch",
  CreateConf: "CreateConf",
  ForwardPicker: "ForwardPicker",
  ChatBackground: "ChatBackground",
  Important: "Important",
  Welcome: "Welcome",
  Terminal: "Terminal",
  PluginManager: "PluginManager",
  History: "History",
  /** Type parts of the dialog ids of history views. */
  HistoryPrivate: "HUIN",
  HistoryChannel: "HUID",
  /** The robot's dialog. */
  Verla: "UIN-0",
  Conf: "ConfUserList",
  /** Type parts of the ids of private dialogs and conferences. */
  UIN: "UIN",
  UID: "UID",
  Menu: "Menu",
  Privat: "PrivateInfo",
} as const;

export type ChatAlias = (typeof chatAliases)[keyof typeof chatAliases];

/** A user's colour is the entry at the user number modulo the length. */
export const colorPalette: readonly string[] = Array.from(
  { length: 48 },
  (_, number) => `var(--user-color-${String(number).padStart(2, "0")})`,
);

/** What a login chosen at registration may not contain. */
export const restrictedSymbols = '"/\\[]:;|=,+*?<>';
