import type { ContextMenuItem } from "@vaadin/context-menu";
import { html, render, type TemplateResult } from "lit";
import { lazyLoad } from "../../modules/ovtools/other/lazy.ts";
import { renderText, toShortLine } from "./cards.ts";
import { icon } from "./elements.ts";
import { endResultWait, isAwaiting } from "./keyboardFocus.ts";
import { blockShortcuts, closeOverlay, PageWindow } from "./pageWindow.ts";
import { type AlertOptions, drawTitle, showPassiveAlert } from "./passiveAlert.ts";
import { isConfirmationOpen, openOrShowCard, takesFocus } from "./unsolicited.ts";
import { isTextKey } from "./userActivity.ts";

/** Menus, questions and short messages over the page. All texts are drawn as text, never as markup. */

export interface MenuEntry {
  label: string;
  icon?: string;
  run?: () => void;
  /** The name of the hotkey that does the same. */
  key?: string;
  /** Draws a line above the entry. */
  apart?: boolean;
  danger?: boolean;
  disabled?: boolean;
  /** Reduces its height, for long menus. */
  dense?: boolean;
  children?: MenuEntry[];
}

/** Where a menu opens: at the pointer, or below an element. */
export type MenuPlace = { x: number; y: number } | Element;

interface RunnableItem extends ContextMenuItem {
  run?: () => void;
}

let closeOpenMenu = () => {};

/** Closes the open menu, if any. For views that remove the element that the menu belongs to. */
export function closeMenu(): void {
  closeOpenMenu();
}

/**
 * Opens a menu with keyboard support. An element among the entries is shown as it is; ArrowUp on the first entry leads
 * to its buttons. `closed` is called when the menu has closed, with or without a choice. Returns a function that closes
 * it.
 */
export function openMenu(
  entries: readonly (MenuEntry | HTMLElement)[],
  place: MenuPlace,
  closed?: () => void,
): () => void {
  if (!entries.length) return () => {};
  // A key that is held down opens the next menu before the first one is shown.
  closeOpenMenu();
  // The previous one may still be fading out.
  document.querySelector("body > vaadin-context-menu:not([opened])")?.remove();
  const menu = document.createElement("vaadin-context-menu");
  menu.openOn = "ov-menu-place";
  menu.items = entries.flatMap(menuItem);
  const before = document.activeElement;
  const run = (event: CustomEvent<{ value: ContextMenuItem }>) => {
    // Restored before the entry runs: a window that it opens later returns the focus to the element that has it now,
    // and the entry is gone by then.
    if (before instanceof HTMLElement && before !== document.body) before.focus({ preventScroll: true });
    // Closed before the entry runs, too: if a new window took the focus, the menu would return it once more, when the
    // user may already be writing there.
    menu.close();
    closed?.();
    (event.detail.value as RunnableItem).run?.();
  };
  menu.addEventListener("item-selected", run, { once: true }); // once: it keeps the focus while it fades out
  menu.addEventListener("keydown", focusButtons, { capture: true });
  menu.addEventListener("mouseover", delayHover(menu), { capture: true });
  menu.addEventListener("closed", () => menu.remove());
  const releaseKeys = blockShortcuts();
  let wasOpen = false; // the event is also raised for the initial, closed state
  menu.addEventListener("opened-changed", (event) => {
    wasOpen ||= event.detail.value;
    if (event.detail.value || !wasOpen) return;
    releaseKeys();
    // Deferred, since the menu first returns the focus to its button, where the next space would open it again.
    setTimeout(() => isAwaiting() || closed?.());
  });
  document.body.append(menu);
  const { x, y } = place instanceof Element ? place.getBoundingClientRect() : place;
  if (place instanceof Element) {
    menu.listenOn = createAnchor(place);
    menu.append(menu.listenOn);
    menu.position = "bottom-start"; // or above it, where there is more room
  }
  const detail = { x: Math.max(x, 1), y: Math.max(y, 1) }; // 0 counts as a missing position
  // The kit clears the selection, which the user may still copy with Ctrl+C.
  const selection = getSelection();
  const selected = selection?.isCollapsed === false && selection.getRangeAt(0);
  menu.listenOn.dispatchEvent(new CustomEvent("ov-menu-place", { detail, cancelable: true }));
  if (selected) selection.addRange(selected);
  closeOpenMenu = () => {
    if (!menu.opened) return;
    menu.close();
    // Not deferred, because the caller may focus another element next.
    closed?.();
    closed = undefined;
  };
  return closeOpenMenu;
}

/**
 * Returns an invisible element in the position of `place`. A menu attached to `place` itself would move with it under
 * the pointer, as when a message arrives.
 */
function createAnchor(place: Element): HTMLElement {
  const { left, top, width, height } = place.getBoundingClientRect();
  const element = document.createElement("div");
  element.style.cssText = `position: fixed; pointer-events: none; left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  return element;
}

/**
 * A click beside the menu closes it. If it hits a dialog, a contact or a text field, that is opened or focused as well:
 * the user is about to write there, and the text would go to the open dialog. Buttons aren't pressed this way, since
 * they may end or send something.
 */
function clickThrough({ target, clientX, clientY }: MouseEvent): void {
  // Deferred: until the menu has closed, the page below gets no clicks, and then the menu still returns the focus.
  if (target !== document.documentElement) return;
  setTimeout(() => {
    const below = document.elementFromPoint(clientX, clientY);
    const click = new MouseEvent("click", { bubbles: true, detail: 1, clientX, clientY });
    if (below?.matches("input, textarea")) (below as HTMLElement).focus();
    const pressed = below?.closest("button, [role=option], .ov-contact");
    if (pressed?.matches(".ov-item[role=option], .ov-contact")) below?.dispatchEvent(click);
  });
}
globalThis.addEventListener?.("click", clickThrough);

/**
 * On its way to an entry of a submenu the pointer crosses other entries, which would close the submenu. They only count
 * when the pointer rests on them.
 */
function delayHover(menu: Element): (event: Event) => void {
  let resting: ReturnType<typeof setTimeout>;
  return (event) => {
    clearTimeout(resting);
    const entry = event.target as Element;
    const isHere = entry.closest("vaadin-context-menu") === menu;
    if (!event.isTrusted || !isHere || !menu.querySelector("[expanded]")) return;
    event.stopPropagation();
    resting = setTimeout(() => entry.dispatchEvent(new MouseEvent("mouseover", { bubbles: true })), 300);
  };
}

/** Leads from the first entry to the buttons above it: the menu itself only handles the keys of its entries. */
function focusButtons(event: KeyboardEvent): void {
  const list = (event.target as Element).closest("vaadin-context-menu-list-box");
  const isFirst = list?.querySelector("vaadin-context-menu-item:not([disabled])") === event.target;
  if (event.key !== "ArrowUp" || !isFirst) return;
  const buttons = [...list.querySelectorAll("button")];
  // The selected one, or the first in the row next to the entry.
  const button =
    buttons.find(({ ariaPressed }) => ariaPressed === "true") ??
    buttons.find(({ offsetTop }) => offsetTop === buttons.at(-1)?.offsetTop);
  if (!button) return;
  event.preventDefault();
  event.stopPropagation();
  button.focus();
}

function menuItem(entry: MenuEntry | HTMLElement): RunnableItem[] {
  if (entry instanceof HTMLElement) return [{ component: entry }];
  const component = document.createElement("vaadin-context-menu-item");
  render(
    html`${entry.icon ? icon(entry.icon) : ""}<span class="ov-cut" title=${entry.label}>${entry.label}</span>
      ${entry.key ? html`<kbd aria-hidden="true">${entry.key}</kbd>` : ""}`,
    component,
  );
  component.classList.add("ov-menu-item");
  component.classList.toggle("danger", entry.danger === true);
  component.classList.toggle("dense", entry.dense === true);
  const item: RunnableItem = { component };
  if (entry.run) item.run = entry.run;
  if (entry.disabled) item.disabled = true;
  if (entry.children) item.children = entry.children.flatMap(menuItem);
  return entry.apart ? [{ component: "hr" }, item] : [item];
}

/** Calls back with the notification class. Loads the widget kit the first time; earlier calls run in their order. */
const withNotifications = lazyLoad(async () => (await import("./widgetKit.ts")).Notification);

/** The messages of the last second, which aren't repeated. */
const recentMessages = new Set<unknown>();
/** Other people can cause hundreds of messages. Users can't read more at a time, and each forces a layout. */
const maxToasts = 5;
let toastCount = 0;
/** Shows the latest message that exceeded the limit. */
let nextToast: (() => void) | undefined;

/**
 * Shows a short message that disappears by itself. It appears at the top, below the headers, so that it covers neither
 * them nor the input.
 */
export function toast(message: string | TemplateResult, kind: "info" | "error" = "info", duration = 5000): void {
  if (recentMessages.has(message)) return;
  recentMessages.add(message);
  setTimeout(() => recentMessages.delete(message), 1000);
  withNotifications((Notification) => {
    const show = () => {
      toastCount++;
      const card = Notification.show(renderText(message), {
        position: "top-center",
        duration,
        assertive: kind === "error",
        ...(kind === "error" && { theme: "error" }),
      });
      card.addEventListener("opened-changed", () => {
        toastCount--;
        const next = nextToast;
        nextToast = undefined;
        next?.();
      });
    };
    if (toastCount < maxToasts) return show();
    console.warn("No room for a message:", message);
    nextToast = show;
  });
}

/**
 * Asks a question over the page. Resolves to whether the user has confirmed. As the result of a user action it takes
 * the focus; otherwise it is a card while the user is active. A card without a question to answer may expire.
 */
export function askConfirmation(question: AlertOptions): Promise<boolean> {
  if (question.insist) return showPassiveAlert(question);
  const { title, message, cancel, signal } = question;
  const isQuestion = cancel !== undefined;
  // The confirmation box of the kit always takes the focus. An error doesn't cover another one.
  if (takesFocus() && (isQuestion || !isConfirmationOpen())) return openConfirmation(question);
  const { promise, resolve } = Promise.withResolvers<boolean>();
  signal?.addEventListener("abort", () => resolve(false), { once: true });
  openOrShowCard(
    {
      kind: isQuestion ? "question" : "error",
      key: isQuestion ? question : message,
      title,
      text: message,
      signal,
      open: () => resolve(openConfirmation(question)),
      expire: isQuestion ? undefined : () => resolve(true),
    },
    () => resolve(showPassiveAlert(question)),
  );
  return promise;
}

async function openConfirmation(question: AlertOptions): Promise<boolean> {
  // Opens synchronously if possible. After an import, keystrokes that are still queued on a busy page would come first,
  // and Enter would send what is in the input.
  if (!customElements.get("vaadin-confirm-dialog")) await import("./widgetKit.ts");
  if (question.signal?.aborted) return false;
  endResultWait();
  return new Promise((resolve) => {
    const box = document.createElement("vaadin-confirm-dialog");
    if (question.help) {
      const title = document.createElement("h3");
      title.slot = "header";
      render(drawTitle(question), title);
      box.append(title);
    } else {
      box.header = toShortLine(question.title ?? "");
    }
    box.confirmText = question.confirm;
    if (question.danger) box.confirmTheme = "error primary";
    if (question.cancel !== undefined) {
      box.cancelButtonVisible = true;
      box.cancelText = question.cancel;
    }
    const message = document.createElement("div");
    message.className = "ov-question";
    render(renderText(question.message), message);
    box.append(message);
    const releaseKeys = blockShortcuts(question.signal);
    let confirmed = false;
    box.addEventListener("confirm", () => {
      confirmed = true;
    });
    const isQuestion = question.cancel !== undefined;
    const onKey = (event: KeyboardEvent) => {
      // A user who types a sentence isn't answering. The box gets the focus, as after a click beside the buttons.
      if (isQuestion && isTextKey(event) && event.key !== " ") box.focus();
      if (event.key !== "Enter") return;
      // The kit's buttons ignore Enter while a modifier is held, as after Alt+X, but accept the repeats of a held key.
      event.preventDefault();
      event.stopPropagation();
      // If the box itself has the focus, Enter closes a message, but answers no question.
      const pressed = event.target !== box ? event.target : !isQuestion && box.querySelector("[slot=confirm-button]");
      if (pressed && !event.repeat) (pressed as HTMLElement).click();
    };
    box.addEventListener("keydown", onKey, { capture: true });
    // While the box fades out, keystrokes are already meant for the page.
    for (const answer of ["confirm", "cancel"] as const) box.addEventListener(answer, releaseKeys);
    box.addEventListener("closed", () => {
      resolve(confirmed);
      box.remove();
    });
    question.signal?.addEventListener("abort", () => closeOverlay(box));
    document.body.append(box);
    // Otherwise Tab would lead from the last button to the box, where Enter would still press that button.
    box.tabIndex = -1;
    box.opened = true;
  });
}

interface TextQuestion {
  title?: string;
  label: string;
  value?: string;
  /** Hides the text like a password. */
  secret?: boolean;
  confirm: string;
  cancel: string;
  /** Whether the button accepts an empty text. Enter never does. */
  mayBeEmpty?: boolean;
  /** Returns a message, or true, if the text is refused; then the user can correct it. */
  refuse?: (text: string) => string | boolean | undefined;
}

/** Asks for a text. Resolves to null if the user cancels. */
export function askText(question: TextQuestion): Promise<string | null> {
  return new Promise((resolve) => {
    const field = document.createElement(question.secret ? "vaadin-password-field" : "vaadin-text-field");
    field.label = question.label;
    field.value = question.value ?? "";
    // Chromium would store the text on the disk, even that of a password that is shown.
    field.autocomplete = "off";
    field.manualValidation = true;
    const submit = (mayBeEmpty = false) => {
      const refused = mayBeEmpty || field.value.trim() ? question.refuse?.(field.value) : true;
      if (!refused) return close(field.value);
      field.errorMessage = refused === true ? "" : refused;
      field.invalid = true;
      field.focus();
    };
    const close = (answer: string | null) => {
      box.close();
      resolve(answer);
    };
    const box = new PageWindow({ width: 320, leave: () => close(null), submit: () => submit() });
    box.draw({
      title: question.title,
      body: html`${field}`,
      buttons: html`<vaadin-button @click=${() => close(null)}>${question.cancel}</vaadin-button>
        <vaadin-button theme="primary" @click=${() => submit(question.mayBeEmpty)}>${question.confirm}</vaadin-button>`,
    });
  });
}
