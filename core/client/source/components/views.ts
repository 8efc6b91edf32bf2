/**
 * Every view of the window, a row each: what opens it, who may, and its script.
 *
 * To add a view: its name in service/views.ts, a row here, and a folder beside this file whose index.ts exports
 * `createView` (for a window over the page `createWindow`). The script is loaded when the view is first shown, or when one
 * of the events that it `hears` comes first. What each login shows has no `load`: its unit registers itself, in
 * sessionUnits.ts. Nothing offers a view that has neither: this client lacks it.
 */

import { CMD } from "../../modules/cmd/cmd.ts";
import type { NotificationEvent } from "../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { TextNumber } from "../../modules/ovtools/ovService/base/texts.ts";
import { ovConst } from "../service/ovConst.ts";
import type {
  FrameName,
  PanelName,
  PlacedName,
  ToolName,
  View,
  ViewName,
  WindowName,
  WindowView,
} from "../service/views.ts";

export interface ViewButton {
  icon: string;
  /** The number of a text, or a name that is the same in every language. */
  label: TextNumber | string;
}

/** What the rows of all views can say. */
export interface ViewRow<V extends ViewName = ViewName> {
  /** Any of them opens it. */
  rights?: readonly number[];
  /** The service of the server whose page it shows. */
  service?: "AdminEnable" | "ForumEnable" | "KanbanEnable";
  button?: ViewButton;
  load?: () => Promise<ViewScript<V>>;
  /**
   * Loads the script after the login, while the page is idle: for views whose field has the focus, since keystrokes before
   * that are lost. The date picker is too heavy for this: evaluating it takes longer than all these scripts together.
   */
  preload?: true;
  /** Events that load it even before it was ever shown. */
  hears?: readonly NotificationEvent[];
}
export type ViewScript<V extends ViewName> = V extends PlacedName
  ? { createView(root: RootScope): View<V> }
  : V extends WindowName
    ? { createWindow(root: RootScope): WindowView<V> }
    : never;

interface FrameRow<F extends FrameName> extends ViewRow<F> {
  /** Where its button stands: in the main menu, or above the dialogs. */
  button?: ViewButton & { in: "menu" | "dialogs" };
  /** It opens over the current frame, which comes back when it closes. */
  over?: true;
  /** The tools stand beside it; the other frames have the window's whole width. */
  tools?: true;
}

interface ToolRow<T extends ToolName> extends ViewRow<T> {
  button: ViewButton;
  /** Number of the text above it, where that is not the one on its button. */
  title?: TextNumber;
  /** It can stay while the dialogs change; the others belong to the open dialog. */
  pinnable?: true;
  /** It has a button only while it has something to tell. */
  isGuest?: true;
  /** Whether it has anything to do with the open dialog. */
  fits?(root: RootScope): boolean;
}

const { RS } = CMD;
const isConference = (root: RootScope) => root.GetChatType() === "UID";
const isPerson = (root: RootScope) => root.GetChatType() === "UIN" && Number(root.GetChatID()) !== ovConst.VerlaUIN;
const hasMedia = (root: RootScope) =>
  isConference(root) && Boolean(root.$broadcast("getConfMediaStatus", [root.GetChatID()])?.State);

/** The left column shows one of them. */
export const panels: { [P in PanelName]: ViewRow<P> } = {
  Dialogs: {},
  MainMenu: { load: () => import("./mainMenu/index.ts") },
  Search: {
    rights: [RS.QAllowFindUsersTool],
    load: () => import("./search/index.ts"),
    preload: true,
    hears: ["openCurrent"],
  },
};

/** The middle of the window. Buttons stand in the order of the rows. */
export const frames: { [F in FrameName]: FrameRow<F> } = {
  ChatFrame: { tools: true },
  Welcome: { tools: true },
  CreateConf: { rights: [RS.QTxtChCreate], over: true, load: () => import("./createConf/index.ts"), preload: true },
  HistorySearch: { over: true, load: () => import("./historySearch/index.ts"), preload: true },
  Important: { over: true, load: () => import("./important/index.ts") },

  UserProfile: {
    button: { in: "menu", icon: "user", label: 45 },
    over: true,
    load: () => import("./userProfile/index.ts"),
  },
  ViewLogs: {
    button: { in: "menu", icon: "file-text-o", label: 586 },
    rights: [RS.QWEBAllowViewSystemLog],
    over: true,
    load: () => import("./viewLogs/index.ts"),
  },
  Settings: {
    button: { in: "menu", icon: "cog", label: 15 },
    rights: [RS.QAllowOptionsChange],
    over: true,
    load: () => import("./settings/index.ts"),
    hears: ["changeUserProfile"],
  },
  Terminal: {
    button: { in: "menu", icon: "terminal", label: "Terminal" },
    over: true,
    load: () => import("./terminal/index.ts"),
    preload: true,
  },
  PluginManager: {
    button: { in: "menu", icon: "plug", label: 1083 },
    over: true,
    load: () => import("./pluginManager/index.ts"),
  },
  HistoryBroadcast: {
    button: { in: "menu", icon: "bullhorn", label: 665 },
    rights: [RS.QBroadcasts],
    over: true,
    load: () => import("./historyBroadcast/index.ts"),
  },

  Admin: {
    button: { in: "dialogs", icon: "gear", label: "Admin" },
    rights: [RS.QWEBAllowAdmin],
    service: "AdminEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).admin }),
  },
  Kanban: {
    button: { in: "dialogs", icon: "tasks", label: "Kanban" },
    rights: [RS.QKanbanAccess],
    service: "KanbanEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).kanban }),
    hears: ["openKanbanUrl"],
  },
  Forum: {
    button: { in: "dialogs", icon: "bookmark", label: 661 },
    rights: [RS.QForumAccess],
    service: "ForumEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).forum }),
    hears: ["openForumUrl"],
  },
  BBS: {
    button: { in: "dialogs", icon: "calendar", label: 556 },
    rights: [RS.QBBSView],
    load: () => import("./bbs/index.ts"),
  },
  SendBroadcast: {
    button: { in: "dialogs", icon: "bullhorn", label: 632 },
    rights: [RS.QBroadcasts],
    load: () => import("./sendBroadcast/index.ts"),
  },
};

/** The right side shows one of them; their buttons stand at the window's edge, in the order of the rows. */
export const tools: { [T in ToolName]: ToolRow<T> } = {
  CommonContacts: {
    button: { icon: "sitemap", label: 10 },
    rights: [RS.QShowCommonContactsList],
    pinnable: true,
  },
  PersonalContacts: {
    button: { icon: "users", label: 17 },
    rights: [RS.QAllowContactsListsTotal],
    pinnable: true,
  },
  HistoryDialogs: {
    button: { icon: "history", label: 578 },
    pinnable: true,
    load: () => import("./historyDialogs/index.ts"),
  },
  PrivateInfo: {
    button: { icon: "comment", label: 46 },
    fits: isPerson,
    load: () => import("./privateInfo/index.ts"),
  },
  ConfUserList: {
    button: { icon: "comments", label: 26 },
    rights: [RS.QViewTextConfMembersList],
    fits: isConference,
    load: () => import("./confUserList/index.ts"),
  },
  MediaConfUsers: {
    button: { icon: "headphones", label: 768 },
    fits: hasMedia,
    load: () => import("./mediaConfUsers/index.ts"),
  },
  CommonFiles: {
    button: { icon: "server", label: 658 },
    title: 567,
    rights: [RS.QFTPPublic, RS.QFTPPersonal],
    pinnable: true,
    load: () => import("./ftpFiles/index.ts"),
  },
  ReceiveFiles: {
    button: { icon: "exchange", label: 588 },
    isGuest: true,
    load: () => import("./receiveFiles/index.ts"),
  },
};

/** Windows over the page. Their buttons, if they have one, stand below those of the tools. */
export const windows: { [W in WindowName]: ViewRow<W> } = {
  ServerManager: {},
  ConfManager: { rights: [RS.QAllowBrowseTextConfList], load: () => import("./confManager/index.ts"), preload: true },
  ForwardPicker: {
    rights: [RS.QAllowForwardMessages, RS.QAllowForwardMessagesPrivate],
    load: () => import("./forwardPicker/index.ts"),
    preload: true,
  },
  ChatBackground: { load: () => import("./chatBackground/index.ts") },
  Broadcast: { load: () => import("./broadcast/index.ts"), hears: ["onReceiveBroadcast", "closeReceiveBroadcast"] },
  Update: { load: () => import("./update/index.ts"), hears: ["DownloadClientUpdate"] },
  QrCode: { button: { icon: "qrcode", label: 718 }, load: () => import("./qrCode/index.ts"), preload: true },
};
