import { html, nothing, render, type TemplateResult } from "lit";
import { safe } from "./cards.ts";
import { loseKeyboard } from "./keyboard.ts";
import { nextTabLeadsTo } from "./nextTab.ts";
import { keepOnTop } from "./onTop.ts";
import { holdKeys } from "./pageWindow.ts";
import { coverPage } from "./unasked.ts";

export interface Question {
  title?: string | TemplateResult | undefined;
  message: string | TemplateResult;
  confirm: string;
  /** Without it the box only tells something. */
  cancel?: string;
  danger?: boolean;
  /**
   * The page is of no use until it is answered. It opens over an active user, who can finish a sentence behind it, and Esc
   * doesn't answer it.
   */
  insist?: boolean;
  /** Takes the question back; the answer is then false. */
  signal?: AbortSignal;
}

/** A box over the page that takes no focus. Resolves to whether the user has confirmed. */
export function showNotice({ title, message, confirm, cancel, danger, insist, signal }: Question): Promise<boolean> {
  const closing = new AbortController();
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const close = (isConfirmed: boolean) => {
    resolve(isConfirmed);
    closing.abort();
  };
  signal?.addEventListener("abort", () => close(false), { once: true });

  const cover = document.createElement("div");
  cover.className = "ov-news";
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
  document.body.append(cover);
  const box = cover.firstElementChild as HTMLElement;
  keepOnTop(cover, closing.signal);
  if (insist) {
    // A click on another dialog behind the box ends what the user writes in the open one.
    cover.addEventListener("pointerdown", ({ target }) => target === cover && loseKeyboard());
    nextTabLeadsTo(box, closing.signal);
  } else {
    closing.signal.addEventListener("abort", holdKeys());
    // A question is only answered by a user who has gone into it.
    coverPage(box, closing.signal, (isInside) => (isInside || cancel === undefined) && close(cancel === undefined));
  }
  closing.signal.addEventListener("abort", () => cover.remove());
  return promise;
}
