/**
 * All views of the window: what opens each, which rights it needs, and its script.
 *
 * To add a view, add its name to service/views.ts, a row here, and a folder beside this file whose index.ts exports
 * `createView` (`createWindow` for a window over the page). The script is loaded when the view is first shown, or at
 * the first of its `loadEvents`. Views that every login shows have no `load`: sessionUnits.ts registers them. A view
 * with neither isn't supported by this client and gets no button.
 */

import { CMD } from "../../modules/cmd/cmd.ts";
import type { NotificationEvent } from "../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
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
import { text } from "../ui/texts.ts";

export interface ViewButton {
  icon: string;
  label(): string;
}

export interface ViewRow<V extends ViewName = ViewName> {
  /** Any one of these rights is enough. */
  rights?: readonly number[];
  /** The server's service whose page the view shows. */
  service?: "AdminEnable" | "ForumEnable" | "KanbanEnable";
  button?: ViewButton;
  load?: () => Promise<ViewScript<V>>;
  /**
   * Loads the script after the login, while the page is idle. For views that focus a field, since keystrokes before the
   * script has loaded are lost. Not for views with a date picker: evaluating it takes longer than all these scripts
   * together.
   */
  preload?: true;
  /** Events that load the script even if the view was never shown. */
  loadEvents?: readonly NotificationEvent[];
}
export type ViewScript<V extends ViewName> = V extends PlacedName
  ? { createView(root: RootScope): View<V> }
  : V extends WindowName
    ? { createWindow(root: RootScope): WindowView<V> }
    : never;

interface FrameRow<F extends FrameName> extends ViewRow<F> {
  /** The bar with its button: the main menu, or the one above the dialogs. */
  button?: ViewButton & { in: "menu" | "dialogs" };
  /** Opens over the current frame, which returns when this one closes. */
  over?: true;
  /** Shows the tools beside it. Other frames take the full width of the window. */
  tools?: true;
}

interface ToolRow<T extends ToolName> extends ViewRow<T> {
  button: ViewButton;
  /** Its heading, if that differs from the button's label. */
  title?(): string;
  /** Can stay open while the user changes the dialog. Other tools belong to the open dialog. */
  pinnable?: true;
  /** Has a button only while it has something to show. */
  isGuest?: true;
  /** Whether the tool applies to the open dialog. */
  fits?(root: RootScope): boolean;
}

const { RS } = CMD;
const isConference = (root: RootScope) => root.GetChatType() === "UID";
const isPerson = (root: RootScope) => root.GetChatType() === "UIN" && Number(root.GetChatID()) !== ovConst.VerlaUIN;
const hasMedia = (root: RootScope) =>
  isConference(root) && Boolean(root.$broadcast("getConfMediaStatus", [root.GetChatID()])?.State);

/** Views of the left column, which shows one at a time. */
export const panels: { [P in PanelName]: ViewRow<P> } = {
  Dialogs: {},
  MainMenu: { load: () => import("./mainMenu/index.ts") },
  Search: {
    rights: [RS.QAllowFindUsersTool],
    load: () => import("./search/index.ts"),
    preload: true,
    loadEvents: ["openCurrent"],
  },
};

/** Views in the middle of the window. Buttons have the order of the rows. */
export const frames: { [F in FrameName]: FrameRow<F> } = {
  ChatFrame: { tools: true },
  Welcome: { tools: true },
  CreateConf: { rights: [RS.QTxtChCreate], over: true, load: () => import("./createConf/index.ts"), preload: true },
  HistorySearch: { over: true, load: () => import("./historySearch/index.ts"), preload: true },
  Important: { over: true, load: () => import("./important/index.ts") },

  UserProfile: {
    button: { in: "menu", icon: "user", label: () => text("profile.title") },
    over: true,
    load: () => import("./userProfile/index.ts"),
  },
  ViewLogs: {
    button: { in: "menu", icon: "file-text-o", label: () => text("logs.title") },
    rights: [RS.QWEBAllowViewSystemLog],
    over: true,
    load: () => import("./viewLogs/index.ts"),
  },
  Settings: {
    button: { in: "menu", icon: "cog", label: () => text("settings.title") },
    rights: [RS.QAllowOptionsChange],
    over: true,
    load: () => import("./settings/index.ts"),
    loadEvents: ["changeUserProfile"],
  },
  Terminal: {
    button: { in: "menu", icon: "terminal", label: () => "Terminal" },
    over: true,
    load: () => import("./terminal/index.ts"),
    preload: true,
  },
  PluginManager: {
    button: { in: "menu", icon: "plug", label: () => text("plugins.title") },
    over: true,
    load: () => import("./pluginManager/index.ts"),
  },
  HistoryBroadcast: {
    button: { in: "menu", icon: "bullhorn", label: () => text("broadcast.history") },
    rights: [RS.QBroadcasts],
    over: true,
    load: () => import("./historyBroadcast/index.ts"),
  },

  Admin: {
    button: { in: "dialogs", icon: "gear", label: () => "Admin" },
    rights: [RS.QWEBAllowAdmin],
    service: "AdminEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).admin }),
  },
  Kanban: {
    button: { in: "dialogs", icon: "tasks", label: () => "Kanban" },
    rights: [RS.QKanbanAccess],
    service: "KanbanEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).kanban }),
    loadEvents: ["openKanbanUrl"],
  },
  Forum: {
    button: { in: "dialogs", icon: "bookmark", label: () => text("forum.title") },
    rights: [RS.QForumAccess],
    service: "ForumEnable",
    load: async () => ({ createView: (await import("./serviceFrames/index.ts")).forum }),
    loadEvents: ["openForumUrl"],
  },
  BBS: {
    button: { in: "dialogs", icon: "calendar", label: () => text("board.title") },
    rights: [RS.QBBSView],
    load: () => import("./bbs/index.ts"),
  },
  SendBroadcast: {
    button: { in: "dialogs", icon: "bullhorn", label: () => text("broadcast.title") },
    rights: [RS.QBroadcasts],
    load: () => import("./sendBroadcast/index.ts"),
  },
};

/**
 * Views on the right side, which shows one at a time. Their buttons at the edge of the window have the order of the
 * rows.
 */
export const tools: { [T in ToolName]: ToolRow<T> } = {
  CommonContacts: {
    button: { icon: "sitemap", label: () => text("contacts.common") },
    rights: [RS.QShowCommonContactsList],
    pinnable: true,
  },
  PersonalContacts: {
    button: { icon: "users", label: () => text("contacts.personal") },
    rights: [RS.QAllowContactsListsTotal],
    pinnable: true,
  },
  HistoryDialogs: {
    button: { icon: "history", label: () => text("dialogs.history") },
    pinnable: true,
    load: () => import("./historyDialogs/index.ts"),
  },
  PrivateInfo: {
    button: { icon: "comment", label: () => text("person.title") },
    fits: isPerson,
    load: () => import("./privateInfo/index.ts"),
  },
  ConfUserList: {
    button: { icon: "comments", label: () => text("conf.people") },
    rights: [RS.QViewTextConfMembersList],
    fits: isConference,
    load: () => import("./confUserList/index.ts"),
  },
  MediaConfUsers: {
    button: { icon: "headphones", label: () => text("mediaConf.participants") },
    fits: hasMedia,
    load: () => import("./mediaConfUsers/index.ts"),
  },
  CommonFiles: {
    button: { icon: "server", label: () => text("area.button") },
    title: () => text("area.title"),
    rights: [RS.QFTPPublic, RS.QFTPPersonal],
    pinnable: true,
    load: () => import("./ftpFiles/index.ts"),
  },
  ReceiveFiles: {
    button: { icon: "exchange", label: () => text("files.receiving") },
    isGuest: true,
    load: () => import("./receiveFiles/index.ts"),
  },
};

/** Windows over the page. If they have a button, it is below those of the tools. */
export const windows: { [W in WindowName]: ViewRow<W> } = {
  ServerManager: {},
  ConfManager: { rights: [RS.QAllowBrowseTextConfList], load: () => import("./confManager/index.ts"), preload: true },
  ForwardPicker: {
    rights: [RS.QAllowForwardMessages, RS.QAllowForwardMessagesPrivate],
    load: () => import("./forwardPicker/index.ts"),
    preload: true,
  },
  ChatBackground: { load: () => import("./chatBackground/index.ts") },
  Broadcast: {
    load: () => import("./broadcast/index.ts"),
    loadEvents: ["onReceiveBroadcast", "closeReceiveBroadcast"],
  },
  Update: { load: () => import("./update/index.ts"), loadEvents: ["DownloadClientUpdate"] },
  QrCode: {
    button: { icon: "qrcode", label: () => text("qrCode.title") },
    load: () => import("./qrCode/index.ts"),
    preload: true,
  },
};
