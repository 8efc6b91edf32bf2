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
import { emptyState } from "../ui/elements.ts";
import { awaitResult, endResultWait } from "../ui/keyboardFocus.ts";
import { text } from "../ui/texts.ts";
import { frames, panels, tools, type ViewButton, type ViewRow, windows } from "./views.ts";

const placed = { ...panels, ...frames, ...tools };
const views = { ...placed, ...windows };
const { left, center, right } = ovConst.containers;

/** Whether there is such a view, here and on the server, and the user may open it. */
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

/** The frames that the main menu or the list above the dialogs opens. */
export function viewButtons(root: RootScope, bar: "menu" | "dialogs"): FrameButton[] {
  return (Object.keys(frames) as FrameName[]).flatMap((frame) => {
    const { button } = frames[frame];
    if (button?.in !== bar || !root.$isAnswered(`show${frame}`)) return [];
    return { frame, icon: button.icon, label: labelOf(button), isAllowed: canOpen(root, frame) };
  });
}

/** The windows that have a button beside the tools. */
export function windowButtons(root: RootScope): { name: WindowName; button: ViewButton }[] {
  return (Object.keys(windows) as WindowName[]).flatMap((name) => {
    const { button } = windows[name];
    return button && canOpen(root, name) ? [{ name, button }] : [];
  });
}

export function labelOf({ label }: ViewButton): string {
  return typeof label === "number" ? ovService.Lang(label) : label;
}

// The events of all views have the same form.

export function showView(root: RootScope, name: PlacedName, params?: unknown): void {
  const container = name in tools ? right : name in panels ? left : center;
  root.$broadcast(`show${name}` as "showWelcome", [container, params as undefined]);
}

export function hideView(root: RootScope, name: PlacedName): void {
  root.$broadcast(`hide${name}` as "hideWelcome");
}

/** Lets the views come whose script is loaded when they are first shown. */
export function registerLateViews(root: RootScope): void {
  for (const [name, row] of Object.entries(placed))
    registerLateView(root, name as "Welcome", row as ViewRow<"Welcome">);
  for (const [name, row] of Object.entries(windows))
    registerLateWindow(root, name as "QrCode", row as ViewRow<"QrCode">);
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
    // A script that fails to load is tried again when its view is shown.
    if (load) void load().then(later, later);
  };
  const later = () => void requestIdleCallback(next);
  later();
}

function registerLateView<V extends PlacedName>(root: RootScope, name: V, { load, hears }: ViewRow<V>): void {
  if (!load) return;
  const excuse = document.createElement("div");
  excuse.className = "ov-panel";
  let place: HTMLElement | undefined;
  let isShown = false;
  /** The last wish to see the view, until it is hidden. */
  let wish: object | undefined;
  const withView = lazyLoad(
    async () => (await load()).createView(root),
    () => {
      render(emptyState("chain-broken", text("view.failed"), text("view.startAgain")), excuse);
      place?.append(excuse);
    },
  );
  registerView<V>(root, name, {
    show(element, params) {
      const mine = {};
      wish = mine;
      place = element;
      excuse.remove();
      withView((view) => {
        if (wish !== mine) return;
        isShown = true;
        view.show(element, params as never);
        if (name in frames) endResultWait();
      });
      if (!isShown && name in frames) awaitResult();
    },
    hide() {
      wish = undefined;
      if (isShown) withView((view) => view.hide?.());
      isShown = false;
    },
  });
  hear(root, hears, withView);
}

function registerLateWindow<W extends WindowName>(root: RootScope, name: W, { load, hears }: ViewRow<W>): void {
  if (!load) return;
  let wishes = 0;
  const withWindow = lazyLoad(
    async () => (await load()).createWindow(root),
    () => root.$broadcast("shortErrorMsg", [text("view.failed")]),
  );
  root.$on(`show${name}` as "showQrCode", (_event, [params]) => {
    const mine = ++wishes;
    awaitResult();
    // Whoever double-clicks before it is loaded wants it once.
    withWindow((view) => mine === wishes && view.show(params));
  });
  root.$on(`hide${name}` as "hideQrCode", () => {
    if (wishes) withWindow((view) => view.hide?.());
  });
  hear(root, hears, withWindow);
}

/** Passes the events on that a view must hear before it was ever shown. */
function hear(
  root: RootScope,
  events: readonly NotificationEvent[] = [],
  withView: (use: (view: Pick<View<PlacedName>, "events">) => void) => void,
): void {
  for (const name of events) {
    root.$on(name, (_event, args: unknown[]) =>
      withView(({ events }) => {
        const take = events?.[name] as ((...args: unknown[]) => void) | undefined;
        if (take) take(...args);
        else console.error(`A view hears "${name}", but takes no such event`);
      }),
    );
  }
}
