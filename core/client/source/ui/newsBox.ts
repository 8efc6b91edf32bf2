import { html, nothing, render, type TemplateResult } from "lit";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";
import { loseKeyboard } from "./keyboard.ts";
import { withFewMarks } from "./markup.ts";
import { nextTabLeadsTo } from "./nextTab.ts";
import { keepOnTop } from "./onTop.ts";
import { isPageCovered } from "./pageWindow.ts";

export interface Question {
  title?: string | TemplateResult | undefined;
  message: string | TemplateResult;
  confirm: string;
  /** Without it the box only tells something. */
  cancel?: string;
  danger?: boolean;
  /** Esc doesn't answer it. */
  insist?: boolean;
  /** Takes the question back; the answer is then false. */
  signal?: AbortSignal;
}

/**
 * Tells of something that nobody has asked for. The box stands over the page at once, and leaves the keyboard to whoever
 * writes: Tab or a click leads into it, and Esc puts away what only tells something.
 */
export function showNews({ title, message, confirm, cancel, danger, insist, signal }: Question): Promise<boolean> {
  const closing = new AbortController();
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const close = (isConfirmed: boolean) => {
    resolve(isConfirmed);
    closing.abort();
  };
  signal?.addEventListener("abort", () => close(false), { once: true });

  const cover = document.createElement("div");
  cover.className = "ov-news";
  const safe = (content: string | TemplateResult) => (typeof content === "string" ? withFewMarks(content) : content);
  render(
    html`<div class="ov-news-box" role="alertdialog" aria-labelledby="newsTitle" aria-describedby="newsText">
      <div role="alert">
        ${title ? html`<h3 id="newsTitle">${safe(title)}</h3>` : nothing}
        <div id="newsText" class="ov-question">${safe(message)}</div>
      </div>
      <div class="ov-page-buttons">
        ${
          cancel === undefined
            ? nothing
            : html`<button type="button" class="ov-plain" @click=${() => close(false)}>${cancel}</button>`
        }
        <button type="button" class="ov-primary" ?data-danger=${danger} @click=${() => close(true)}>${confirm}</button>
      </div>
    </div>`,
    cover,
  );
  // Whoever presses something below means to write there, and no longer to the dialog that is open.
  cover.addEventListener("pointerdown", ({ target }) => target === cover && loseKeyboard());
  document.body.append(cover);
  const box = cover.firstElementChild as HTMLElement;
  keepOnTop(cover, closing.signal);
  nextTabLeadsTo(box, closing.signal, true);

  if (!insist && cancel === undefined) {
    const name = `news ${ovService.RandomHash(10)}`;
    const esc = { key: ovConst.keyCodes.esc, func: () => close(true), lockPrev: true };
    ovService._hotkeys?.addPreset(name, [esc], document);
    closing.signal.addEventListener("abort", () => ovService._hotkeys?.removePreset(name));
    // A window below would take the key for itself.
    const leave = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || !isPageCovered()) return;
      event.stopImmediatePropagation();
      close(true);
    };
    addEventListener("keydown", leave, { capture: true, signal: closing.signal });
  }
  closing.signal.addEventListener("abort", () => cover.remove());
  return promise;
}
