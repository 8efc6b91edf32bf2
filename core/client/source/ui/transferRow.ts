import { html, nothing, type TemplateResult } from "lit";
import { type Content, icon, toolButton } from "./elements.ts";

type Button = Parameters<typeof toolButton>[0];

/** A file or several on their way: what they are, how far they are, and buttons at the end. */
export function transferRow(row: {
  /** Which way it goes. */
  icon?: string;
  title: string;
  /** "3 MB / 12 MB", or what is being waited for. */
  note: Content;
  /** None while nothing is moving; null while nobody knows how much there is. */
  percent?: number | null | undefined;
  button: Button | Button[];
}): TemplateResult {
  const { icon: sign, title, note, percent, button } = row;
  return html`<div class="ov-transfer">
    ${sign ? icon(sign) : nothing}<span class="ov-cut" title=${title}>${title}</span>
    <small>${note}</small>
    ${[button].flat().map(toolButton)}
    ${percent === undefined ? nothing : html`<progress max="100" value=${percent ?? nothing} aria-label=${title}></progress>`}
  </div>`;
}
