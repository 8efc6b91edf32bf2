import { html, nothing, render } from "lit";
import { type Content, panelHead, toolButton } from "./elements.ts";
import { text } from "./texts.ts";

interface FramePage {
  title: Content;
  /** Shown in the header, before the close button. */
  tools?: Content;
  /** Without it there is no close button: the page stays until another one is opened. */
  close?: () => void;
  body: Content;
  /** For content that sets its own width, or scrolls by itself. */
  wide?: boolean;
}

/** Draws a page in the middle of the window: a head, and below it a scrolling column of cards (`section.ov-card`). */
export function drawFramePage(place: HTMLElement, { title, tools, close, body, wide = false }: FramePage): void {
  render(
    html`<div class="ov-page">
      ${panelHead(
        title,
        tools ?? nothing,
        close ? toolButton({ id: "closePage", icon: "times", label: text("close"), run: close }) : nothing,
      )}
      <div class="ov-page-body" ?data-wide=${wide}>${wide ? body : html`<div class="ov-page-column">${body}</div>`}</div>
    </div>`,
    place,
  );
}
