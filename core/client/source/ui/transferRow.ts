import { html, nothing, type TemplateResult } from "lit";
import { type Content, icon, toolButton } from "./elements.ts";

type Button = Parameters<typeof toolButton>[0];

/** A row for a file transfer: what is transferred, its progress, and buttons at the end. */
export function transferRow(row: {
  /** The direction. */
  icon?: string;
  title: string;
  /** "3 MB / 12 MB", or what the transfer waits for. */
  note: Content;
  /** undefined hides the bar; null shows one without a value, for an unknown total. */
  percent?: number | null | undefined;
  button: Button | Button[];
}): TemplateResult {
  const { icon: sign, title, note, percent, button } = row;
  return html`<div class="ov-transfer">
    ${sign ? icon(sign) : nothing}<span class="ov-cut">${title}</span>
    <small>${note}</small>
    ${[button].flat().map(toolButton)}
    ${percent === undefined ? nothing : html`<progress max="100" value=${percent ?? nothing} aria-label=${title}></progress>`}
  </div>`;
}
