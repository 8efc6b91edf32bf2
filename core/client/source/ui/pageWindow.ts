import type {} from "@vaadin/dialog";
import { html, nothing, render } from "lit";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { focusSoon } from "./focusSoon.ts";
import { isText } from "./hands.ts";
import { endWait, isAsked, loseKeyboard } from "./keyboard.ts";
import { nextTabLeadsTo } from "./nextTab.ts";
import type { Content } from "./pieces.ts";

interface WindowOptions {
  id?: string;
  width?: number;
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
}

/** Raised on the global window once a window over the page is gone, and what it leads to has come up. */
export const pageUncovered = "ov-page-uncovered";

/** A window of its own over the page, for what has fields to fill in. Whoever opened it closes it. */
export class PageWindow {
  readonly #dialog = document.createElement("vaadin-dialog");
  readonly #releaseKeys = holdKeys();
  readonly #closing = new AbortController();
  /** The last key in it was a letter. */
  #isWriting = false;

  constructor({ id, width, leave, submit }: WindowOptions) {
    const dialog = this.#dialog;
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
      this.#isWriting = isText(event);
      // A window that is still fading away has had its answer.
      if (!dialog.opened || event.defaultPrevented || event.isComposing) return;
      const isField = event.target instanceof HTMLInputElement && event.target.type !== "checkbox";
      if (event.key === "Escape") leave();
      else if (event.key === "Enter" && isField) submit?.();
      else return;
      event.preventDefault();
    });
  }

  /** Shows the content; the first time, the window comes up with it. What comes after it was closed is late. */
  draw({ title, tools, body, buttons }: WindowContent): void {
    const { signal } = this.#closing;
    if (signal.aborted) return;
    const dialog = this.#dialog;
    dialog.headerTitle = title ?? "";
    render(
      html`${tools ? html`<div slot="header-content">${tools}</div>` : nothing}
        <div class="ov-form">${body}</div>
        ${buttons ? html`<div slot="footer">${buttons}</div>` : nothing}`,
      dialog,
    );
    if (dialog.isConnected) return;
    const takesKeyboard = isAsked();
    endWait();
    dialog.noFocusTrap = !takesKeyboard;
    dialog.classList.toggle("ov-unasked", !takesKeyboard);
    document.body.append(dialog);
    dialog.opened = true;
    if (!takesKeyboard) nextTabLeadsTo(dialog, signal);
    else focusSoon(() => dialog.querySelector<HTMLElement>(".ov-form :is(input, textarea)"), 20); // the window itself comes first
  }

  close(): void {
    // The rest of what is being written in it is not for the dialog behind.
    if (this.#isWriting && this.#dialog.contains(document.activeElement)) loseKeyboard();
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

/** A window lies over the page: the next letter is for its fields, and may belong to a password. */
export function isPageCovered(): boolean {
  // Each key and each message asks: a long day fills the rest of the page.
  return [...(globalThis.document?.body.children ?? [])].some(
    (window) => window.matches(".ov-window:not(.ov-free-window)") && (window as Element & { opened: boolean }).opened,
  );
}

/** Keeps the keys of the views behind from working until the function that it gives is called. */
export function holdKeys(takenBack?: AbortSignal): () => void {
  const name = `over the page ${ovService.RandomHash(10)}`;
  ovService._hotkeys?.addPreset(name, [], document, true);
  const release = () => ovService._hotkeys?.removePreset(name);
  // Nobody has pressed a key for that.
  takenBack?.addEventListener("abort", release);
  // The key that ends it must not reach them either, and the next one may come at once, where the page was busy.
  return () => addEventListener("keydown", release, { capture: true, once: true });
}
