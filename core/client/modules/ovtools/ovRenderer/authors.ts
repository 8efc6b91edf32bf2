/** Draws people in messages: avatar and name. */

import { type Markup, markup } from "../../../source/ui/markup.ts";
import { colorOf, isWebVisitor, nameWithoutMark } from "../../../source/ui/person.ts";
import { unknownName } from "../../../source/ui/unknownName.ts";
import { ovComponents } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

interface Author {
  uin: number;
  name: string;
}

/** Shows initials on the person's colour. The avatar cache sets the picture through the class `largeChatAvatar…`. */
export function personPicture({ uin, name }: Author): Markup {
  ovComponents.root.$broadcast("personDrawn", [uin]);
  const letters = ovService.getTwoLettersName(nameWithoutMark(name));
  return markup`<span class="ov-avatar" style="--color: ${colorOf(uin)}"><i>${letters}</i><span
    class="ov-avatar-picture largeChatAvatar${uin}"></span></span>`;
}

export function personName(name: string): Markup {
  if (!isWebVisitor(name)) return markup`${name}`;
  return markup`<span class="bolder brown">W</span>&nbsp;${nameWithoutMark(name)}`;
}

/**
 * A name inside a text. The name of an unknown person gets the class `ov-nameless`, by which the renderer fills it in
 * later.
 */
export function nameInText(uin: number, getDisplayName: (uin: number) => string): Markup {
  const name = getDisplayName(uin);
  return name === unknownName ? markup`<i class="ov-nameless" uin="${uin}">${name}</i>` : markup`${name}`;
}
