import { html, nothing, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";

/** The pieces from which every screen is put together; their looks are in styles/pieces.css. */

export type Content = TemplateResult | string | number | typeof nothing;

/** An icon of the icon font by its name, without "fa-". */
export function icon(name: string): TemplateResult {
  return html`<i class="fa fa-${name}" aria-hidden="true"></i>`;
}

/** The head of a panel: what it is, and its tools at the end. */
export function panelHead(title: Content, ...tools: Content[]): TemplateResult {
  return html`<header class="ov-panel-head">
    <span class="ov-panel-title ov-cut">${title}</span>${tools}
  </header>`;
}

interface ToolButton {
  icon: string;
  /** What it does: its tooltip, and its name for those who don't see the icon. */
  label: string;
  run: (event: MouseEvent) => void;
  id?: string;
  /** Words beside the icon, where the icon alone does not say enough. */
  caption?: string;
  danger?: boolean;
  /** For switches: whether it is on. */
  pressed?: boolean;
  badge?: number;
  disabled?: boolean;
  hidden?: boolean;
}

/** A button that is an icon, mostly alone. */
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

/** How many are waiting; nothing for none. */
export function badge(count: number): Content {
  return count > 0 ? html`<span class="ov-badge">${count > 999 ? "999+" : count}</span>` : nothing;
}

interface Person {
  uin: number | string;
  /** One or two letters that stand for the person while no picture is there. */
  letters: string;
  /** The person's colour, an entry of the colour palette. */
  color: string;
  /** The class of the presence; without it none is shown. */
  presence?: string;
}

export type AvatarSize = "small" | "medium" | "large";
const avatarPixels = { small: 26, medium: 38, large: 56 };

/** A person's picture. The avatar cache fills it in by its class as soon as the picture is known. */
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

/** What a row of a list shows: picture, title with time, a second line with what is waiting. */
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

/** What stands where there is nothing yet, and what to do about it. */
export function emptyState(iconName: string, title: string, hint?: Content): TemplateResult {
  return html`<div class="ov-empty">${icon(iconName)}<b>${title}</b>${hint ? html`<span>${hint}</span>` : nothing}</div>`;
}

/** The same where the server's answer will be drawn. */
export const loadingState = () => emptyState("refresh fa-spin", ovService.Lang(18));

/** In the place of "not found" it comes up a moment later, and not with each letter: it is a template of its own. */
export const delayedLoadingState = () => html`${loadingState()}`;

/** A row of a form: the first part takes the room that the others leave. */
export function formRow(...parts: Content[]): TemplateResult {
  return html`<div class="ov-form-row">${parts}</div>`;
}
