import type { ContextMenuItem } from "@vaadin/context-menu";
import { html, render, type TemplateResult } from "lit";
import { renderText, withNotifications } from "./cards.ts";
import { icon } from "./elements.ts";
import { endResultWait, isAwaiting } from "./keyboardFocus.ts";
import { blockShortcuts, PageWindow } from "./pageWindow.ts";
import { type AlertOptions, showPassiveAlert } from "./passiveAlert.ts";
import { isConfirmationOpen, openOrShowCard, takesFocus } from "./unsolicited.ts";

/** What comes up over the page: menus, questions and short messages. All texts are drawn as text. */

export interface MenuEntry {
  label: string;
  icon?: string;
  run?: () => void;
  /** The name of the key that does the same. */
  key?: string;
  /** Draws a line above the entry. */
  apart?: boolean;
  danger?: boolean;
  disabled?: boolean;
  /** One of many. */
  dense?: boolean;
  children?: MenuEntry[];
}

/** Where a menu opens: at the pointer, or below the element it belongs to. */
export type MenuPlace = { x: number; y: number } | Element;

interface RunnableItem extends ContextMenuItem {
  run?: () => void;
}

let closeOpened = () => {};

/** Closes the menu that is open, if any: what it belongs to has left the view. */
export function closeMenu(): void {
  closeOpened();
}

/**
 * Opens a menu; the arrow keys, Enter and Esc work in it. An element among the entries stands there as it is; the arrow
 * above the first entry leads to its buttons. `closed` is called once the menu is gone, whatever was chosen. Answers the
 * way to close it.
 */
export function openMenu(
  entries: readonly (MenuEntry | HTMLElement)[],
  place: MenuPlace,
  closed?: () => void,
): () => void {
  if (!entries.length) return () => {};
  // A key that is held down opens the next one before the first has come up.
  closeOpened();
  // The one before may still be fading away.
  document.querySelector("body > vaadin-context-menu:not([opened])")?.remove();
  const menu = document.createElement("vaadin-context-menu");
  menu.openOn = "ov-menu-place";
  menu.items = entries.flatMap(menuItem);
  const before = document.activeElement;
  const run = (event: CustomEvent<{ value: ContextMenuItem }>) => {
    // A window that the entry opens gives the keyboard back to where it was, and the entry is gone by then.
    if (before instanceof HTMLElement && before !== document.body) before.focus({ preventScroll: true });
    closed?.();
    (event.detail.value as RunnableItem).run?.();
  };
  menu.addEventListener("item-selected", run, { once: true }); // while it fades away it still has the keyboard
  menu.addEventListener("keydown", toButtons, { capture: true });
  menu.addEventListener("mouseover", letPass(menu), { capture: true });
  menu.addEventListener("closed", () => menu.remove());
  const releaseKeys = blockShortcuts();
  let wasOpen = false; // it also tells that it begins closed
  menu.addEventListener("opened-changed", (event) => {
    wasOpen ||= event.detail.value;
    if (event.detail.value || !wasOpen) return;
    releaseKeys();
    // The menu itself gives the focus back to its button, where the next blank would open it again.
    if (closed) setTimeout(() => isAwaiting() || closed());
  });
  document.body.append(menu);
  const { x, y } = place instanceof Element ? place.getBoundingClientRect() : place;
  if (place instanceof Element) {
    menu.listenOn = standIn(place);
    menu.append(menu.listenOn);
    menu.position = "bottom-start"; // or above it, where there is more room
  }
  const detail = { x: Math.max(x, 1), y: Math.max(y, 1) }; // 0 counts as no place
  menu.listenOn.dispatchEvent(new CustomEvent("ov-menu-place", { detail, cancelable: true }));
  closeOpened = () => menu.close();
  return closeOpened;
}

/** A menu that is tied to the place itself moves with it under the mouse, as when a message comes. */
function standIn(place: Element): HTMLElement {
  const { left, top, width, height } = place.getBoundingClientRect();
  const element = document.createElement("div");
  element.style.cssText = `position: fixed; pointer-events: none; left: ${left}px; top: ${top}px; width: ${width}px; height: ${height}px`;
  return element;
}

/**
 * A click beside the menu closes it. Whoever has pressed another dialog, a person or a field by that is about to write
 * there: his words would go to the one that is open. No button is pressed so: it may end or send something.
 */
function goOnBelow({ target, clientX, clientY }: MouseEvent): void {
  // The page below takes no clicks until the menu has closed; then the menu still gives the keyboard back.
  if (target !== document.documentElement) return;
  setTimeout(() => {
    const below = document.elementFromPoint(clientX, clientY);
    const click = new MouseEvent("click", { bubbles: true, detail: 1, clientX, clientY });
    if (below?.matches("input, textarea")) (below as HTMLElement).focus();
    const pressed = below?.closest("button, [role=option], .ov-contact");
    if (pressed?.matches(".ov-item[role=option], .ov-contact")) below?.dispatchEvent(click);
  });
}
globalThis.addEventListener?.("click", goOnBelow);

/** On its way to an entry of a submenu the mouse crosses others, which would close that: they count when it rests there. */
function letPass(menu: Element): (event: Event) => void {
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

/** The menu itself knows the keys of its entries only. */
function toButtons(event: KeyboardEvent): void {
  const list = (event.target as Element).closest("vaadin-context-menu-list-box");
  const isFirst = list?.querySelector("vaadin-context-menu-item:not([disabled])") === event.target;
  const button = list?.querySelector<HTMLElement>("button[aria-pressed=true]") ?? list?.querySelector("button");
  if (event.key !== "ArrowUp" || !isFirst || !button) return;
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

/** What was said within the last second. */
const justSaid = new Set<unknown>();
/** More short messages can't be read at a time. Others can cause hundreds, and each takes the page long to place. */
const mostToasts = 5;
let toasts = 0;
/** Shows the latest of those for which there was no room. */
let nextToast: (() => void) | undefined;

/** A short message that goes by itself. It stands below the heads, where it hides neither them nor what is being written. */
export function toast(message: string | TemplateResult, kind: "info" | "error" = "info", duration = 5000): void {
  if (justSaid.has(message)) return;
  justSaid.add(message);
  setTimeout(() => justSaid.delete(message), 1000);
  withNotifications((Notification) => {
    const show = () => {
      toasts++;
      const card = Notification.show(renderText(message), {
        position: "top-center",
        duration,
        assertive: kind === "error",
        ...(kind === "error" && { theme: "error" }),
      });
      card.addEventListener("opened-changed", () => {
        toasts--;
        const next = nextToast;
        nextToast = undefined;
        next?.();
      });
    };
    if (toasts < mostToasts) return show();
    console.warn("No room for a message:", message);
    nextToast = show;
  });
}

/**
 * Asks a question over the page. Resolves to whether the user has confirmed. As the result of a user action it takes the
 * focus; otherwise it is a card while the user is active. A card without a question to answer confirms itself.
 */
export function askConfirmation(question: AlertOptions): Promise<boolean> {
  if (question.insist) return showPassiveAlert(question);
  const { title, message, cancel, signal } = question;
  const isQuestion = cancel !== undefined;
  // The kit's own box always takes the focus. One error doesn't cover another.
  if (takesFocus() && (isQuestion || !isConfirmationOpen())) return openConfirmation(question);
  const { promise, resolve } = Promise.withResolvers<boolean>();
  signal?.addEventListener("abort", () => resolve(false), { once: true });
  openOrShowCard(
    {
      ...{
        kind: isQuestion ? "question" : "error",
        key: isQuestion ? question : message,
        title,
        text: message,
        signal,
      },
      open: () => resolve(isQuestion ? openConfirmation(question) : true),
      expire: isQuestion ? undefined : () => resolve(true),
    },
    () => resolve(showPassiveAlert(question)),
  );
  return promise;
}

async function openConfirmation(question: AlertOptions): Promise<boolean> {
  // What comes later comes after the keys that a busy page still has to hear: Enter would send what is in the input.
  if (!customElements.get("vaadin-confirm-dialog")) await import("./widgetKit.ts");
  if (question.signal?.aborted) return false;
  endResultWait();
  return new Promise((resolve) => {
    const box = document.createElement("vaadin-confirm-dialog");
    if (typeof question.title === "object") {
      const title = document.createElement("h3");
      title.slot = "header";
      render(question.title, title);
      box.append(title);
    } else {
      box.header = question.title ?? "";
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
    const before = document.activeElement as HTMLElement | null;
    const releaseKeys = blockShortcuts(question.signal);
    let confirmed = false;
    box.addEventListener("confirm", () => {
      confirmed = true;
    });
    // What is typed while it fades away is for the page.
    for (const answer of ["confirm", "cancel"] as const) box.addEventListener(answer, releaseKeys);
    box.addEventListener("closed", () => {
      resolve(confirmed);
      box.remove();
    });
    question.signal?.addEventListener("abort", () => {
      box.opened = false;
      // A box that had only begun to open takes the focus after all.
      box.addEventListener("focusin", () => before?.focus());
    });
    document.body.append(box);
    box.opened = true;
  });
}

interface TextQuestion {
  title?: string;
  label: string;
  value?: string;
  /** The text is not shown while it is typed. */
  secret?: boolean;
  confirm: string;
  cancel: string;
  /** Asks on for another text: true, or what is wrong with this one. An empty text is never taken. */
  refuse?: (text: string) => string | boolean | undefined;
}

/** Asks for a text; null when the user cancelled. */
export function askText(question: TextQuestion): Promise<string | null> {
  return new Promise((resolve) => {
    const field = document.createElement(question.secret ? "vaadin-password-field" : "vaadin-text-field");
    field.label = question.label;
    field.value = question.value ?? "";
    field.manualValidation = true;
    const submit = () => {
      const refused = field.value.trim() ? question.refuse?.(field.value) : true;
      if (!refused) return close(field.value);
      field.errorMessage = refused === true ? "" : refused;
      field.invalid = true;
      field.focus();
    };
    const close = (answer: string | null) => {
      box.close();
      resolve(answer);
    };
    const box = new PageWindow({ width: 320, leave: () => close(null), submit });
    box.draw({
      title: question.title,
      body: html`${field}`,
      buttons: html`<vaadin-button @click=${() => close(null)}>${question.cancel}</vaadin-button>
        <vaadin-button theme="primary" @click=${submit}>${question.confirm}</vaadin-button>`,
    });
  });
}
