import type {} from "@vaadin/dialog";
import { html, nothing, render } from "lit";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import type { Content } from "./elements.ts";
import { focusSoon } from "./focusSoon.ts";
import { disableConversationInput, endResultWait } from "./keyboardFocus.ts";
import { coverPage, openOrShowCard, takesFocus } from "./unsolicited.ts";
import { isTextKey } from "./userActivity.ts";

interface WindowOptions {
  id?: string;
  width?: number;
  /** It never answers its user, not even one who waits for something else. */
  isUnasked?: boolean;
  /** Esc. */
  leave: () => void;
  /** Enter in one of its fields. */
  submit?: () => void;
}

export interface WindowContent {
  title?: string | undefined;
  /** Stands at the end of the title. */
  tools?: Content;
  body: Content;
  buttons?: Content;
  /** What its card says while the user is active: the title, if it isn't given. */
  card?: string;
}

/** Raised on the global window once a window over the page is gone, and what it leads to has come up. */
export const pageUncovered = "ov-page-uncovered";

/** A window of its own over the page, for what has fields to fill in. Whoever opened it closes it. */
export class PageWindow {
  readonly #dialog = document.createElement("vaadin-dialog");
  readonly #closing = new AbortController();
  readonly #isUnasked: boolean;
  readonly #leave: () => void;
  /** Aborted when the window opens or is closed. */
  readonly #waiting = new AbortController();
  #releaseKeys = () => {};
  /** The last key in it was a letter. */
  #isWriting = false;

  constructor({ id, width, leave, submit, isUnasked = false }: WindowOptions) {
    const dialog = this.#dialog;
    this.#isUnasked = isUnasked;
    this.#leave = leave;
    // It may be the first window: it comes up as soon as the kit is there.
    void import("./widgetKit.ts");
    if (id) dialog.id = id;
    if (width) dialog.width = `${width}px`;
    dialog.className = "ov-window";
    dialog.noCloseOnOutsideClick = true;
    dialog.noCloseOnEsc = true;
    dialog.addEventListener("pointerdown", () => {
      this.#isWriting = false;
    });
    dialog.addEventListener("keydown", (event) => {
      this.#isWriting = isTextKey(event);
      // A window that is still fading away has had its answer.
      if (!dialog.opened || event.defaultPrevented || event.isComposing) return;
      const isField = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
      if (event.key === "Escape") leave();
      else if (event.key === "Enter" && isField) submit?.();
      else return;
      event.preventDefault();
    });
  }

  /** Shows the content. The first call opens the window. Does nothing after `close`. */
  draw({ title, tools, body, buttons, card }: WindowContent): void {
    if (this.#closing.signal.aborted) return;
    const dialog = this.#dialog;
    dialog.headerTitle = title ?? "";
    render(
      html`${tools ? html`<div slot="header-content">${tools}</div>` : nothing}
        <div class="ov-form">${body}</div>
        ${buttons ? html`<div slot="footer">${buttons}</div>` : nothing}`,
      dialog,
    );
    if (dialog.isConnected) return;
    if (!this.#isUnasked && takesFocus()) {
      this.#open(true);
      return;
    }
    const waiting = {
      kind: "window",
      key: this,
      text: card ?? title ?? "",
      count: 1,
      signal: this.#waiting.signal,
    } as const;
    openOrShowCard({ ...waiting, open: () => this.#open(true) }, () => this.#open(false));
  }

  #open(takesKeyboard: boolean): void {
    const dialog = this.#dialog;
    this.#waiting.abort();
    this.#releaseKeys = blockShortcuts();
    dialog.noFocusTrap = !takesKeyboard;
    document.body.append(dialog);
    dialog.opened = true;
    if (!takesKeyboard) {
      coverPage(dialog, this.#closing.signal, this.#leave);
      return;
    }
    endResultWait();
    // The window itself has the focus first.
    focusSoon(() => dialog.querySelector<HTMLElement>(".ov-form :is(input, textarea)"), 20);
  }

  close(): void {
    // The rest of what is being written in it is not for the dialog behind.
    if (this.#isWriting && this.#dialog.contains(document.activeElement)) disableConversationInput();
    this.#waiting.abort();
    this.#closing.abort();
    this.#releaseKeys();
    void fadeOut(this.#dialog).then(() => dispatchEvent(new Event(pageUncovered)));
  }
}

/** Closes what the kit has opened over the page, and takes it out when its closing has been drawn. */
export async function fadeOut(overlay: HTMLElement & { opened: boolean }): Promise<void> {
  const closed = new Promise((resolve) => overlay.addEventListener("closed", resolve, { once: true }));
  const isDrawn = overlay.opened && customElements.get(overlay.localName) !== undefined;
  overlay.opened = false;
  if (isDrawn) await closed;
  overlay.remove();
}

/** Keeps the keys of the views behind from working until the function that it gives is called. */
export function blockShortcuts(takenBack?: AbortSignal): () => void {
  const name = `over the page ${ovService.RandomHash(10)}`;
  ovService._hotkeys?.addPreset(name, [], document, true);
  const release = () => ovService._hotkeys?.removePreset(name);
  // Nobody has pressed a key for that.
  takenBack?.addEventListener("abort", release);
  // The key that ends it must not reach them either, and the next one may come at once, where the page was busy.
  return () => addEventListener("keydown", release, { capture: true, once: true });
}
