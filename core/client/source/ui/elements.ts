import { html, nothing, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";
import { text } from "./texts.ts";

/** The elements from which every view is built; their styles are in styles/pieces.css. */

export type Content = TemplateResult | string | number | typeof nothing;

/** An icon of the icon font. `name` has no "fa-" prefix. */
export function icon(name: string): TemplateResult {
  return html`<i class="fa fa-${name}" aria-hidden="true"></i>`;
}

/** The head of a panel: its title, with tools at the end. */
export function panelHead(title: Content, ...tools: Content[]): TemplateResult {
  return html`<header class="ov-panel-head">
    <span class="ov-panel-title ov-cut">${title}</span>${tools}
  </header>`;
}

interface ToolButton {
  icon: string;
  /** What the button does: its tooltip and accessible name. */
  label: string;
  run: (event: MouseEvent) => void;
  id?: string;
  /** Text beside the icon. */
  caption?: string;
  danger?: boolean;
  /** Makes it a toggle: whether it is on. */
  pressed?: boolean;
  badge?: number;
  disabled?: boolean;
  hidden?: boolean;
}

/** An icon button, mostly without a caption. */
export function toolButton(tool: ToolButton): TemplateResult {
  return html`<button
    type="button"
    class=${`ov-tool${tool.danger ? " danger" : ""}${tool.caption ? " with-caption" : ""}`}
    id=${ifDefined(tool.id)}
    title=${tool.label}
    aria-label=${tool.label}
    aria-pressed=${ifDefined(tool.pressed)}
    ?disabled=${tool.disabled}
    ?hidden=${tool.hidden}
    @click=${tool.run}
  >
    ${icon(tool.icon)}${tool.caption ? html`<span>${tool.caption}</span>` : nothing}${badge(tool.badge ?? 0)}
  </button>`;
}

/** The number of waiting items; nothing for 0. */
export function badge(count: number): Content {
  return count > 0 ? html`<span class="ov-badge">${count > 999 ? "999+" : count}</span>` : nothing;
}

interface Person {
  uin: number | string;
  /** One or two letters, shown until the picture is loaded. */
  letters: string;
  /** A colour of the palette in styles/userColors.css. */
  color: string;
  /** The class of the presence. Without it no presence is shown. */
  presence?: string;
}

export type AvatarSize = "small" | "medium" | "large";
const avatarPixels = { small: 26, medium: 38, large: 56 };

/** A person's picture. The avatar cache finds it by its class and fills it in when the picture is loaded. */
export function avatar(person: Person, size: AvatarSize = "medium"): TemplateResult {
  return html`<span class="ov-avatar" style="--size: ${avatarPixels[size]}px; --color: ${person.color}" aria-hidden="true">
    ${person.letters}
    <span class="ov-avatar-picture ${size}ChatAvatar${person.uin}"></span>
    ${person.presence === undefined ? nothing : html`<span class="ov-presence ${person.presence} statusU-${person.uin}"></span>`}
  </span>`;
}

interface ListItem {
  title: Content;
  line?: Content;
  picture?: Content;
  time?: string;
  count?: number;
}

/** The content of a list row: picture, title and time, then a second line with the number of waiting items. */
export function itemContent(item: ListItem): TemplateResult {
  const waiting = badge(item.count ?? 0);
  return html`${item.picture ?? nothing}
    <span class="ov-item-text">
      <span class="ov-item-title">
        <span class="ov-cut">${item.title}</span>
        ${item.time ? html`<time class="ov-item-time">${item.time}</time>` : nothing}
      </span>
      ${
        item.line === undefined
          ? nothing
          : html`<span class="ov-item-foot"><span class="ov-item-line ov-cut">${item.line}</span>${waiting}</span>`
      }
    </span>
    ${item.line === undefined ? waiting : nothing}`;
}

/** Fills an empty view: why there is nothing yet, and what the user can do about it. */
export function emptyState(iconName: string, title: string, hint?: Content): TemplateResult {
  return html`<div class="ov-empty">${icon(iconName)}<b>${title}</b>${hint ? html`<span>${hint}</span>` : nothing}</div>`;
}

/** Shown until the server has answered. */
export const loadingState = () => emptyState("refresh fa-spin", text("loading"));

/**
 * Like `loadingState`, for searches that repeat with each keystroke. As a different template it gets new elements, so
 * its fade-in restarts, and a quick response causes no flicker.
 */
export const delayedLoadingState = () => html`${loadingState()}`;

/** A row of a form. The first part takes the remaining width. */
export function formRow(...parts: Content[]): TemplateResult {
  return html`<div class="ov-form-row">${parts}</div>`;
}
