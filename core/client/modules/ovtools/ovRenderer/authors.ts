/** People as messages show them: picture and name. */

import { type Markup, markup } from "../../../source/ui/markup.ts";
import { colorOf, isWebVisitor, nameWithoutMark } from "../../../source/ui/person.ts";
import { unknownName } from "../../../source/ui/unknownName.ts";
import { ovComponents } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

interface Author {
  uin: number;
  name: string;
}

/** Two letters on the person's colour, until the avatar cache has a picture for the class. */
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

/** A name inside a text. While the person is unknown, the renderer finds its place by the number and fills it in. */
export function nameInText(uin: number, getDisplayName: (uin: number) => string): Markup {
  const name = getDisplayName(uin);
  return name === unknownName ? markup`<i class="ov-nameless" uin="${uin}">${name}</i>` : markup`${name}`;
}
