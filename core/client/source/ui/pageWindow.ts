import type {} from "@vaadin/dialog";
import { html, nothing, render } from "lit";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { toShortLine } from "./cards.ts";
import type { Content } from "./elements.ts";
import { focusSoon } from "./focusSoon.ts";
import { disableConversationInput, endResultWait } from "./keyboardFocus.ts";
import { coverPage, openOrShowCard, takesFocus } from "./unsolicited.ts";
import { isTextKey } from "./userActivity.ts";

interface WindowOptions {
  id?: string;
  width?: number;
  /** The window never counts as the result of a user action, even if the user waits for one. */
  isUnasked?: boolean;
  /** Called when the window opens. Before that, it may have waited on a card. */
  opened?: () => void;
  /** Called for Esc. */
  leave: () => void;
  /** Called for Enter in one of the fields. */
  submit?: () => void;
}

export interface WindowContent {
  title?: string | undefined;
  /** Shown at the end of the title. */
  tools?: Content;
  body: Content;
  buttons?: Content;
  /** The text of the card that is shown instead while the user is active. Defaults to the title. */
  card?: string;
}

/** Raised on `window` when a window over the page has closed, and after anything that its answer opens. */
export const pageUncovered = "ov-page-uncovered";

/** A modal window with fields to fill in. Its owner closes it. */
export class PageWindow {
  readonly #dialog = document.createElement("vaadin-dialog");
  readonly #closing = new AbortController();
  readonly #isUnasked: boolean;
  readonly #opened: (() => void) | undefined;
  readonly #leave: () => void;
  /** Aborted when the window opens or is closed: withdraws its card. */
  readonly #cardController = new AbortController();
  #releaseKeys = () => {};
  /** Whether the last key in the window was a text key. */
  #isWriting = false;
  /** The element that had the focus before the window opened. */
  #focusedBefore: HTMLElement | null = null;

  constructor({ id, width, opened, leave, submit, isUnasked = false }: WindowOptions) {
    const dialog = this.#dialog;
    this.#isUnasked = isUnasked;
    this.#opened = opened;
    this.#leave = leave;
    // It may be the first window. It opens as soon as the widget kit is loaded.
    void import("./widgetKit.ts");
    if (id) dialog.id = id;
    if (width) dialog.width = `${width}px`;
    dialog.className = "ov-window";
    dialog.noCloseOnOutsideClick = true;
    dialog.noCloseOnEsc = true;
    dialog.addEventListener("pointerdown", () => {
      this.#isWriting = false;
    });
    const noteKey = (event: KeyboardEvent) => {
      this.#isWriting = isTextKey(event);
    };
    // In the capture phase: a field's own handler may close the window.
    dialog.addEventListener("keydown", noteKey, { capture: true });
    dialog.addEventListener("keydown", (event) => {
      // A window that is fading out has already been answered.
      if (!dialog.opened || event.defaultPrevented || event.isComposing) return;
      const isField = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
      if (event.key === "Escape") leave();
      else if (event.key === "Enter" && isField) submit?.();
      else return;
      event.preventDefault();
    });
  }

  get isOpen(): boolean {
    return this.#dialog.isConnected;
  }

  /** Shows the content. The first call opens the window. Does nothing after `close`. */
  draw({ title, tools, body, buttons, card }: WindowContent): void {
    if (this.#closing.signal.aborted) return;
    const dialog = this.#dialog;
    dialog.headerTitle = toShortLine(title ?? "");
    render(
      html`${tools ? html`<div slot="header-content">${tools}</div>` : nothing}
        <div class="ov-form">${body}</div>
        ${buttons ? html`<div slot="footer">${buttons}</div>` : nothing}`,
      dialog,
    );
    if (this.isOpen) return;
    if (!this.#isUnasked && takesFocus()) {
      this.#open(true);
      return;
    }
    const cardOptions = {
      kind: "window",
      key: this,
      text: card ?? title ?? "",
      count: 1,
      signal: this.#cardController.signal,
    } as const;
    openOrShowCard({ ...cardOptions, open: () => this.#open(true) }, () => this.#open(false));
  }

  #open(takesKeyboard: boolean): void {
    const dialog = this.#dialog;
    this.#cardController.abort();
    this.#releaseKeys = blockShortcuts();
    dialog.noFocusTrap = !takesKeyboard;
    document.body.append(dialog);
    dialog.opened = true;
    this.#opened?.();
    if (!takesKeyboard) {
      coverPage(dialog, this.#closing.signal, this.#leave);
      return;
    }
    endResultWait();
    this.#focusedBefore = document.activeElement as HTMLElement | null;
    // The dialog element focuses itself first.
    const find = (selector: string) => dialog.querySelector<HTMLElement>(selector);
    focusSoon(() => find("[autofocus]") ?? find(".ov-form :is(input, textarea)"), 20);
  }

  close(): void {
    const focused = document.activeElement as HTMLElement | null;
    if (this.#dialog.contains(focused)) {
      // If the user is still typing in the window, the dialog behind it doesn't get the rest.
      if (this.#isWriting) disableConversationInput();
      else {
        // While the window fades out, it would swallow what the user types next.
        focused?.blur();
        this.#focusedBefore?.focus({ preventScroll: true });
      }
    }
    this.#cardController.abort();
    this.#closing.abort();
    this.#releaseKeys();
    void fadeOut(this.#dialog).then(() => dispatchEvent(new Event(pageUncovered)));
  }
}

/** Closes an overlay of the widget kit. */
export function closeOverlay(overlay: HTMLElement & { opened: boolean }): void {
  // The kit focuses an overlay once it is drawn, even if it has been closed by then.
  overlay.inert = true;
  overlay.opened = false;
}

/** Closes an overlay of the widget kit, and removes it from the page after its animation. */
export async function fadeOut(overlay: HTMLElement & { opened: boolean }): Promise<void> {
  const closed = new Promise((resolve) => overlay.addEventListener("closed", resolve, { once: true }));
  const isDrawn = overlay.opened && customElements.get(overlay.localName) !== undefined;
  closeOverlay(overlay);
  if (isDrawn) await closed;
  overlay.remove();
}

/** Disables the hotkeys of the views behind an overlay until the returned function is called. */
export function blockShortcuts(withdrawal?: AbortSignal): () => void {
  const name = `over the page ${ovService.RandomHash(10)}`;
  ovService._hotkeys?.addPreset(name, [], document, true);
  const release = () => ovService._hotkeys?.removePreset(name);
  // Withdrawn without a keystroke, so there is none to wait for.
  withdrawal?.addEventListener("abort", release);
  // Released at the next keystroke: the one that closes the overlay must not trigger a hotkey either. On a busy page
  // the next one may follow immediately.
  return () => addEventListener("keydown", release, { capture: true, once: true });
}
