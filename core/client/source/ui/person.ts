import { html, type TemplateResult } from "lit";
import { ovComponents } from "../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { type AvatarSize, avatar, type Content, icon, itemContent } from "./elements.ts";

/** The colour of a user or conference in every view: one of the 48 in styles/userColors.css. */
export function colorOf(id: number): string {
  return `var(--user-color-${String(Math.abs(id) % 48).padStart(2, "0")})`;
}

/** A person's picture. With `state`, the online state, it also shows the presence. */
export function personPicture(uin: number, name: string, state?: number, size?: AvatarSize): TemplateResult {
  ovComponents.root.$broadcast("personDrawn", [uin]);
  const letters = ovService.getTwoLettersName(name);
  const presence = state === undefined ? undefined : ovService.getColorForStatus(state);
  return avatar({ uin, letters, color: colorOf(uin), presence }, size);
}

/** The prefix in the names of visitors who write from the support chat of a web page. */
const visitorMark = "(websup)";

export function isWebVisitor(name: string): boolean {
  return name.startsWith(visitorMark);
}

export function nameWithoutMark(name: string): string {
  return isWebVisitor(name) ? name.slice(visitorMark.length).trim() : name;
}

/** Takes the place of a person's picture for a conference. */
export function conferencePicture(uid: number): TemplateResult {
  return html`<span class="ov-conference" style="--color: ${colorOf(uid)}" aria-hidden="true">${icon("users")}</span>`;
}

interface ListedPerson {
  UIN: number;
  name: string;
  state?: number | undefined;
  /** Shown below the name. */
  line?: Content;
}

/** The content of an `ov-item` row for a person. */
export function personItem({ UIN, name, state, line }: ListedPerson): TemplateResult {
  const shown = nameWithoutMark(name);
  return itemContent({
    picture: personPicture(UIN, shown, state, line === undefined ? "small" : "medium"),
    title: isWebVisitor(name) ? html`<b>W</b>&nbsp;${shown}` : shown,
    line,
  });
}
