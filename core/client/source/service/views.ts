/**
 * What the chat window shows in its columns are views with names: panels on the left, frames in the middle, tools on the
 * right. Each unit registers its own view; the window decides which one is seen.
 */
import type { EventName, RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "./ovConst.ts";

const { left, center, right } = ovConst.containers;

/** Where each view stands. */
const viewContainers = {
  Dialogs: left,
  MainMenu: left,
  ChatFrame: center,
  Welcome: center,
  UserProfile: center,
  Settings: center,
  CreateConf: center,
  HistorySearch: center,
  Important: center,
  Kanban: center,
  Forum: center,
  BBS: center,
  Admin: center,
  SendBroadcast: center,
  HistoryBroadcast: center,
  ViewLogs: center,
  Terminal: center,
  PluginManager: center,
  CommonContacts: right,
  PersonalContacts: right,
  HistoryDialogs: right,
  PrivateInfo: right,
  ConfUserList: right,
  MediaConfUsers: right,
  CommonFiles: right,
  ReceiveFiles: right,
} as const;

type ViewName = keyof typeof viewContainers;
type In<C extends string> = { [V in ViewName]: (typeof viewContainers)[V] extends C ? V : never }[ViewName];
export type FrameName = In<typeof center>;
export type ToolName = In<typeof right>;

/** What a view is shown with; who takes something adds it here, with `declare module`. The others take nothing. */
interface ViewParameters {
  /** A dialog, as `GetChatTypeID` names it. */
  ChatFrame: string;
  /** The user. */
  UserProfile: number;
}
export type ParametersOf<V extends ViewName> = V extends keyof ViewParameters ? ViewParameters[V] : undefined;

type ViewEvents = {
  [V in ViewName as `show${V}`]: (container: string, params?: ParametersOf<V>) => void;
} & { [V in ViewName as `hide${V}`]: () => void };

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents extends ViewEvents {}
}

interface View<V extends ViewName> {
  /** Draws the view into its place: every time it comes into view, and when it is to show something else. */
  show(place: HTMLElement, params: ParametersOf<V> | undefined): void;
  hide?(): void;
}

/** Gives a view its place, an element with its name as id, and lets it come and go. */
export function registerView<V extends ViewName>(root: RootScope, name: V, view: View<V>): void {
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
    place.hidden = true;
    view.hide?.();
  });
}

export function showView(root: RootScope, name: ViewName, params?: unknown): void {
  root.$broadcast(`show${name}` as "showWelcome", [viewContainers[name], params as undefined]);
}

export function hideView(root: RootScope, name: ViewName): void {
  root.$broadcast(`hide${name}` satisfies EventName as "hideWelcome");
}
