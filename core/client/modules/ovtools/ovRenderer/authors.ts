/** People as messages show them: picture, colour, name. */
import { colorPalette } from "../../../source/components/main/constants.ts";
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { ovService } from "../ovService/ovServices.ts";

export interface Author {
  uin: number;
  name: string;
}

export function colorOf(uin: number): string {
  return colorPalette[Math.abs(uin) % colorPalette.length] ?? "";
}

/** Visitors of the website's chat have this in front of their name. */
const visitorMark = "(websup)";

/** Two letters on the person's colour, until the avatar cache has a picture for the class. */
export function personPicture({ uin, name }: Author): Markup {
  const letters = ovService.getTwoLettersName(name.replace(visitorMark, "").trim());
  return markup`<span class="ov-avatar" style="--color: ${colorOf(uin)}"><i>${letters}</i><span
    class="ov-avatar-picture largeChatAvatar${uin}"></span></span>`;
}

export function personName(name: string): Markup {
  if (!name.startsWith(visitorMark)) return markup`${name}`;
  return markup`<span class="bolder brown">W</span>&nbsp;${name.slice(visitorMark.length).trim()}`;
}
