/**
 * The window consists of named views: panels in its left column, frames in the middle, tools on the right, and windows
 * over the page. `components/views.ts` describes them and explains how to add one.
 */
import type { EventHandlers, NotificationEvent } from "../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";

export type PanelName = "Dialogs" | "MainMenu" | "Search";

export type FrameName =
  | "ChatFrame"
  | "Welcome"
  | "UserProfile"
  | "Settings"
  | "CreateConf"
  | "HistorySearch"
  | "Important"
  | "Kanban"
  | "Forum"
  | "BBS"
  | "Admin"
  | "SendBroadcast"
  | "HistoryBroadcast"
  | "ViewLogs"
  | "Terminal"
  | "PluginManager";

export type ToolName =
  | "CommonContacts"
  | "PersonalContacts"
  | "HistoryDialogs"
  | "PrivateInfo"
  | "ConfUserList"
  | "MediaConfUsers"
  | "CommonFiles"
  | "ReceiveFiles";

export type WindowName =
  "ServerManager" | "ConfManager" | "ForwardPicker" | "ChatBackground" | "Broadcast" | "Update" | "QrCode";

/** Views with a fixed place in the window. Each has an element with the name of the view as its ID. */
export type PlacedName = PanelName | FrameName | ToolName;
export type ViewName = PlacedName | WindowName;

/** The parameters of views. A view that takes one adds it here with `declare module`. */
export interface ViewParameters {
  /** The ID of a dialog, as in `GetChatTypeID`. */
  ChatFrame: string;
  /** The user's number. */
  UserProfile: number;
  /** The text of the search field. */
  Search: string;
}
export type ParametersOf<V extends ViewName> = V extends keyof ViewParameters ? ViewParameters[V] : undefined;

type ViewEvents = {
  [V in PlacedName as `show${V}`]: (container: string, params?: ParametersOf<V>) => void;
} & { [V in PlacedName as `hide${V}`]: () => void } & {
  [V in WindowName as `show${V}`]: (params?: ParametersOf<V>) => void;
};

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents extends ViewEvents {}
}

export interface View<V extends PlacedName> {
  /** Draws the view into its element. Called whenever it is opened, and when its parameters change. */
  show(element: HTMLElement, params: ParametersOf<V> | undefined): void;
  hide?(): void;
  /** Events that the view handles even before it was first opened, as listed in its row. */
  events?: Partial<EventHandlers<NotificationEvent>>;
}

/** A window over the page. It closes itself. */
export interface WindowView<W extends WindowName> {
  show(params: ParametersOf<W> | undefined): void;
  events?: Partial<EventHandlers<NotificationEvent>>;
}

/** Creates the element of a view on demand, and handles the events that show and hide it. */
export function registerView<V extends PlacedName>(root: RootScope, name: V, view: View<V>): void {
  let element: HTMLElement | undefined;
  // The events of all views have the same signature.
  root.$on(`show${name}` as "showWelcome", (_event, [container, params]) => {
    if (!element) {
      element = document.createElement("section");
      element.id = name;
      element.className = "ov-view";
    }
    if (!element.isConnected) document.getElementById(container)?.append(element);
    element.hidden = false;
    view.show(element, params as ParametersOf<V> | undefined);
  });
  root.$on(`hide${name}` as "hideWelcome", () => {
    if (!element || element.hidden) return;
    // Called before the element is hidden, so that the conversation can save its scroll position.
    view.hide?.();
    element.hidden = true;
  });
}
