import { html, type TemplateResult } from "lit";
import { ovComponents } from "../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { type AvatarSize, avatar, type Content, icon, itemContent } from "./elements.ts";

/** The colour that a user or a conference has everywhere: one of the 48 in styles/userColors.css. */
export function colorOf(id: number): string {
  return `var(--user-color-${String(Math.abs(id) % 48).padStart(2, "0")})`;
}

/** A person's picture by number and name; with the online state also the presence. */
export function personPicture(uin: number, name: string, state?: number, size?: AvatarSize): TemplateResult {
  ovComponents.root.$broadcast("personDrawn", [uin]);
  const letters = ovService.getTwoLettersName(name);
  const presence = state === undefined ? {} : { presence: ovService.getColorForStatus(state) };
  return avatar({ uin, letters, color: colorOf(uin), ...presence }, size);
}

/** Visitors of the support chat on a web page have this in front of their name. */
const visitorMark = "(websup)";

export function isWebVisitor(name: string): boolean {
  return name.startsWith(visitorMark);
}

export function nameWithoutMark(name: string): string {
  return isWebVisitor(name) ? name.slice(visitorMark.length).trim() : name;
}

/** What stands for a conference where people have their picture. */
export function conferencePicture(uid: number): TemplateResult {
  return html`<span class="ov-conference" style="--color: ${colorOf(uid)}" aria-hidden="true">${icon("users")}</span>`;
}

interface ListedPerson {
  UIN: number;
  name: string;
  state?: number | undefined;
  /** What stands below the name. */
  line?: Content;
}

/** A person in a list, for an `ov-item`. */
export function personItem({ UIN, name, state, line }: ListedPerson): TemplateResult {
  const shown = nameWithoutMark(name);
  return itemContent({
    picture: personPicture(UIN, shown, state, line === undefined ? "small" : "medium"),
    title: isWebVisitor(name) ? html`<b>W</b>&nbsp;${shown}` : shown,
    ...(line !== undefined && { line }),
  });
}
