import { html, nothing, render } from "lit";
import { type Content, panelHead, toolButton } from "./elements.ts";
import { words } from "./texts.ts";

interface FramePage {
  title: Content;
  /** Stand in the head, before the way out. */
  tools?: Content;
  /** Without it the page stays until another one is opened. */
  close?: () => void;
  body: Content;
  /** The content has a width of its own, or scrolls by itself. */
  wide?: boolean;
}

/** A page in the middle of the window: its head, and below that what scrolls, in cards (`section.ov-card`) of one width. */
export function drawFramePage(place: HTMLElement, { title, tools, close, body, wide = false }: FramePage): void {
  render(
    html`<div class="ov-page">
      ${panelHead(
        title,
        tools ?? nothing,
        close ? toolButton({ id: "closePage", icon: "times", label: words.close, run: close }) : nothing,
      )}
      <div class="ov-page-body" ?data-wide=${wide}>${wide ? body : html`<div class="ov-page-column">${body}</div>`}</div>
    </div>`,
    place,
  );
}
