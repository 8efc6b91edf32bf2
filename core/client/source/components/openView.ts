import { render } from "lit";
import { lazyLoad, type NotificationEvent } from "../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";
import {
  type FrameName,
  type PlacedName,
  registerView,
  type View,
  type ViewName,
  type WindowName,
} from "../service/views.ts";
import { withdrawOpenedCards } from "../ui/cards.ts";
import { emptyState } from "../ui/elements.ts";
import { awaitResult, endResultWait } from "../ui/keyboardFocus.ts";
import { text } from "../ui/texts.ts";
import { frames, panels, tools, type ViewButton, type ViewRow, windows } from "./views.ts";

const placed = { ...panels, ...frames, ...tools };
const views = { ...placed, ...windows };
const { left, center, right } = ovConst.containers;

/** Whether the client and the server support the view and the user has the right to open it. */
export function canOpen(root: RootScope, name: ViewName): boolean {
  const { rights, service }: ViewRow = views[name];
  if (service && !ovConst.pathAliases[service]) return false;
  return root.$isAnswered(`show${name}`) && (rights?.some((right) => ovService.checkRights(right)) ?? true);
}

export interface FrameButton {
  frame: FrameName;
  icon: string;
  label: string;
  isAllowed: boolean;
}

/** The frames with a button in the main menu or above the dialogs. */
export function viewButtons(root: RootScope, bar: "menu" | "dialogs"): FrameButton[] {
  return (Object.keys(frames) as FrameName[]).flatMap((frame) => {
    const { button } = frames[frame];
    if (button?.in !== bar || !root.$isAnswered(`show${frame}`)) return [];
    return { frame, icon: button.icon, label: button.label(), isAllowed: canOpen(root, frame) };
  });
}

/** The windows with a button below those of the tools. */
export function windowButtons(root: RootScope): { name: WindowName; button: ViewButton }[] {
  return (Object.keys(windows) as WindowName[]).flatMap((name) => {
    const { button } = windows[name];
    return button && canOpen(root, name) ? [{ name, button }] : [];
  });
}

// The `show…` and `hide…` events of all views have the same parameters, hence the casts.

export function showView(root: RootScope, name: PlacedName, params?: unknown): void {
  const container = name in tools ? right : name in panels ? left : center;
  root.$broadcast(`show${name}` as "showWelcome", [container, params as undefined]);
  withdrawOpenedCards();
}

export function hideView(root: RootScope, name: PlacedName): void {
  root.$broadcast(`hide${name}` as "hideWelcome");
}

/** Registers the views whose script is loaded when they are first shown. */
export function registerLazyViews(root: RootScope): void {
  for (const [name, row] of Object.entries(placed))
    registerLazyView(root, name as "Welcome", row as ViewRow<"Welcome">);
  for (const [name, row] of Object.entries(windows))
    registerLazyWindow(root, name as "QrCode", row as ViewRow<"QrCode">);
  root.$on("enableGlobalHotKeys", preloadViews);
}

let hasPreloaded = false;

/** Called after each login. Loads one script at a time, while the page is idle. */
function preloadViews(): void {
  if (hasPreloaded) return;
  hasPreloaded = true;
  const scripts = Object.values<ViewRow>(views).flatMap(({ load, preload }) => (preload && load) || []);
  const next = () => {
    const load = scripts.shift();
    // A failed load is retried when the view is shown.
    if (load) void load().then(later, later);
  };
  const later = () => void requestIdleCallback(next);
  later();
}

function registerLazyView<V extends PlacedName>(root: RootScope, name: V, { load, loadEvents }: ViewRow<V>): void {
  if (!load) return;
  const failureView = document.createElement("div");
  failureView.className = "ov-panel";
  let parent: HTMLElement | undefined;
  let isShown = false;
  /** The latest request to show the view, until it is hidden. Earlier ones are ignored when the script has loaded. */
  let lastRequest: object | undefined;
  const withView = lazyLoad(
    async () => (await load()).createView(root),
    () => {
      render(emptyState("chain-broken", text("view.failed"), text("view.startAgain")), failureView);
      parent?.append(failureView);
    },
  );
  registerView<V>(root, name, {
    show(element, params) {
      const request = {};
      lastRequest = request;
      parent = element;
      failureView.remove();
      withView((view) => {
        if (lastRequest !== request) return;
        isShown = true;
        view.show(element, params as never);
        if (name in frames) endResultWait();
      });
      if (!isShown && name in frames) awaitResult();
    },
    hide() {
      lastRequest = undefined;
      if (isShown) withView((view) => view.hide?.());
      isShown = false;
    },
  });
  forwardEvents(root, loadEvents, withView);
}

function registerLazyWindow<W extends WindowName>(root: RootScope, name: W, { load, loadEvents }: ViewRow<W>): void {
  if (!load) return;
  let requestCount = 0;
  const withWindow = lazyLoad(
    async () => (await load()).createWindow(root),
    () => root.$broadcast("shortErrorMsg", [text("view.failed")]),
  );
  root.$on(`show${name}` as "showQrCode", (_event, [params]) => {
    const request = ++requestCount;
    awaitResult();
    // A double click before the script has loaded opens the window once.
    withWindow((view) => {
      if (request !== requestCount) return;
      view.show(params);
      withdrawOpenedCards();
    });
  });
  forwardEvents(root, loadEvents, withWindow);
}

/** Forwards events that a view must handle even if it was never shown. The first one loads its script. */
function forwardEvents(
  root: RootScope,
  events: readonly NotificationEvent[] = [],
  withView: (use: (view: Pick<View<PlacedName>, "events">) => void) => void,
): void {
  for (const name of events) {
    root.$on(name, (_event, args: unknown[]) =>
      withView(({ events }) => {
        const handle = events?.[name] as ((...args: unknown[]) => void) | undefined;
        if (handle) handle(...args);
        else console.error(`A view has "${name}" in its loadEvents, but no handler for it`);
      }),
    );
  }
}
