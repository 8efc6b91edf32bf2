/**
 * What the window shows are views with names: panels in its left column, frames in the middle, tools on the right, and
 * windows of their own over the page. `components/views.ts` describes them, and tells how to add one.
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

/** These have a place in the window; it is an element with the view's name as id. */
export type PlacedName = PanelName | FrameName | ToolName;
export type ViewName = PlacedName | WindowName;

/** What a view is shown with; who takes something adds it here, with `declare module`. The others take nothing. */
export interface ViewParameters {
  /** A dialog, as `GetChatTypeID` names it. */
  ChatFrame: string;
  /** The user. */
  UserProfile: number;
  /** What was typed into the search field. */
  Search: string;
}
export type ParametersOf<V extends ViewName> = V extends keyof ViewParameters ? ViewParameters[V] : undefined;

type ViewEvents = {
  [V in PlacedName as `show${V}`]: (container: string, params?: ParametersOf<V>) => void;
} & { [V in WindowName as `show${V}`]: (params?: ParametersOf<V>) => void } & {
  [V in ViewName as `hide${V}`]: () => void;
};

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents extends ViewEvents {}
}

export interface View<V extends PlacedName> {
  /** Draws the view into its place: every time it comes into view, and when it is to show something else. */
  show(place: HTMLElement, params: ParametersOf<V> | undefined): void;
  hide?(): void;
  /** The events that it must hear before it was ever shown, as its row names them. */
  events?: Partial<EventHandlers<NotificationEvent>>;
}

/** A window over the page. It closes itself; `hide` closes it from outside. */
export interface WindowView<W extends WindowName> {
  show(params: ParametersOf<W> | undefined): void;
  hide?(): void;
  events?: Partial<EventHandlers<NotificationEvent>>;
}

/** Gives a view its place, and lets it come and go. */
export function registerView<V extends PlacedName>(root: RootScope, name: V, view: View<V>): void {
  let place: HTMLElement | undefined;
  // The events of all views have the same form.
  root.$on(`show${name}` as "showWelcome", (_event, [container, params]) => {
    if (!place) {
      place = document.createElement("section");
      place.id = name;
      place.className = "ov-view";
    }
    if (!place.isConnected) document.getElementById(container)?.append(place);
    place.hidden = false;
    view.show(place, params as ParametersOf<V> | undefined);
  });
  root.$on(`hide${name}` as "hideWelcome", () => {
    if (!place || place.hidden) return;
    // Still in its place: the conversation notes how far it was read.
    view.hide?.();
    place.hidden = true;
  });
}
