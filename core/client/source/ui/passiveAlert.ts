import { html, nothing, render, type TemplateResult } from "lit";
import { renderText, toShortLine } from "./cards.ts";
import { icon } from "./elements.ts";
import { disableConversationInput } from "./keyboardFocus.ts";
import { focusOnNextTab } from "./nextTab.ts";
import { blockShortcuts } from "./pageWindow.ts";
import { keepOnTop } from "./topLayer.ts";
import { coverPage } from "./unsolicited.ts";

export interface AlertOptions {
  title?: string | undefined;
  /** The address of a help page, to which the title links. */
  help?: string | undefined;
  message: string | TemplateResult;
  confirm: string;
  /** Without it the box is a message with one button. */
  cancel?: string;
  danger?: boolean;
  /**
   * For questions without which the page is useless. It opens even if the user is active; they can finish their
   * sentence behind it. Esc doesn't answer it.
   */
  insist?: boolean;
  /** Withdraws the question, which then resolves to false. */
  signal?: AbortSignal;
}

/** Draws the title of a box. A click on its link doesn't take the focus: the next Enter would open the link again. */
export const drawTitle = ({ title = "", help }: AlertOptions): string | TemplateResult =>
  help
    ? html`<a class="errorLink" href=${help} target="_blank" @mousedown=${(event: Event) => event.preventDefault()}>${title}&nbsp;${icon("external-link")}</a>`
    : toShortLine(title);

/** A box over the page that takes no focus. Resolves to whether the user has confirmed. */
export function showPassiveAlert(alert: AlertOptions): Promise<boolean> {
  const { title, message, confirm, cancel, danger, insist, signal } = alert;
  const closing = new AbortController();
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const close = (isConfirmed: boolean) => {
    resolve(isConfirmed);
    closing.abort();
  };
  signal?.addEventListener("abort", () => close(false), { once: true });

  /** After the last button, Tab stays in the box. A window behind it would trap the focus, and never return it. */
  const returnToStart = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.shiftKey || event.ctrlKey) return;
    event.preventDefault();
    box.focus();
  };

  const backdrop = document.createElement("div");
  backdrop.className = "ov-news";
  render(
    html`<div class="ov-news-box" role="alertdialog" aria-labelledby="newsTitle" aria-describedby="newsText">
      <div role="alert">
        ${title ? html`<h3 id="newsTitle">${drawTitle(alert)}</h3>` : nothing}
        <div id="newsText" class="ov-question">${renderText(message)}</div>
      </div>
      <div class="ov-page-buttons">
        ${
          cancel === undefined
            ? nothing
            : html`<button type="button" class="ov-plain" @click=${() => close(false)}>${cancel}</button>`
        }
        <button type="button" class="ov-primary" ?data-danger=${danger} @click=${() => close(true)} @keydown=${returnToStart}>${confirm}</button>
      </div>
    </div>`,
    backdrop,
  );
  document.body.append(backdrop);
  const box = backdrop.firstElementChild as HTMLElement;
  keepOnTop(backdrop, closing.signal);
  if (insist) {
    // The user may have clicked another dialog behind the box. What they type next isn't for the open one.
    backdrop.addEventListener("pointerdown", ({ target }) => target === backdrop && disableConversationInput());
    focusOnNextTab(box, closing.signal);
  } else {
    closing.signal.addEventListener("abort", blockShortcuts());
    // Esc answers a question only if the user has moved the focus into it.
    coverPage(box, closing.signal, (isInside) => (isInside || cancel === undefined) && close(cancel === undefined));
  }
  closing.signal.addEventListener("abort", () => backdrop.remove());
  return promise;
}
