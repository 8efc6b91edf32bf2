/** The reactions under a message, and the choice that appears beside it. */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { ovService } from "../ovService/ovServices.ts";
import { personPicture } from "./authors.ts";
import type { DrawContext } from "./drawing.ts";
import { readReactions } from "./messageBodies.ts";
import type { Reactions } from "./messageRecord.ts";
import { hasPicture } from "./ovEmojiList.ts";

/** In the order of the choice. */
export const reactionCodes: readonly string[] = [
  "1F642", // slightly smiling
  "1F44D",
  "1F44E",
  "2764", // heart
  "1F606",
  "1F62F",
  "1F622", // crying
  "1F631",
  "1F621",
  "1F4A9",
  "1F440", // eyes
  "2705",
  "274C",
  "1F4AF", // hundred points
  "270D",
  "1F37A",
];

/** Up to so many people are shown with their pictures, more as a number. */
const maxPictures = 3;

export interface ReactionContext extends Pick<DrawContext, "getDisplayName"> {
  /** The user has the right to react. */
  mayReact: boolean;
}

/**
 * A click on a picture reads the number of the message from the element three levels above, so the depth of the pictures
 * is the same everywhere.
 */
export function drawReactions(source: Reactions | undefined, { getDisplayName, mayReact }: ReactionContext): Markup {
  const { Total, Details = {} } = readReactions(source);
  // However often a picture is named, and however that is written, it is drawn once.
  const named = new Map(Total.map(splitEntry).map((entry) => [Number.parseInt(entry.code, 16), entry]));
  const totals = [...named].filter(([picture]) => hasPicture(picture)).map(([, entry]) => entry);
  if (!totals.length) return markup`<span class="emjPlace${mayReact && " emjFirstSelect"}"></span>`;
  const users = Object.entries(Details).map(([uin, entry]) => ({ uin: Number(uin), code: splitEntry(entry).code }));
  const mine = users.find(({ uin }) => ovService.IM(uin))?.code ?? "";
  const blocks = totals.map(({ code, count }) => {
    const people = users.filter((user) => user.code === code).map(({ uin }) => ({ uin, name: getDisplayName(uin) }));
    const names = people.map(({ name }) => name).join(", ");
    const who =
      count > maxPictures ? markup`<span class="emjCount">${count}</span>` : people.slice(0, count).map(personPicture);
    return markup`<span class="emjBlock${code === mine && " mine"}" title="${names}">${reaction(code)}${who}</span>`;
  });
  const more = mayReact && markup`<span class="emjPlusWrap"></span>`;
  return markup`<div class="emjMainBlock emjPlace" mine="${mine}">${blocks}${more}</div>`;
}

/**
 * Puts the choice of reactions beside its button as soon as somebody points there: sixteen pictures for each message would
 * be most of a dialog.
 */
export function offerReactions(button: Element): void {
  const isFirst = button.classList.contains("emjFirstSelect");
  const place = isFirst ? button : button.parentElement;
  if (!place || place.querySelector(".emjAllSmiles")) return;
  const taken = new Set([...place.querySelectorAll(".emjClick")].map((picture) => picture.getAttribute("code")));
  const free = reactionCodes.filter((code) => !taken.has(code));
  place.insertAdjacentHTML("beforeend", markup`<span class="emjAllSmiles">${free.map(reaction)}</span>`.text);
}

function reaction(code: string): Markup {
  return ovService.insertSmileyImg(code, "emjClick");
}

/** "1F44D-3": a code and how many chose it. */
function splitEntry(entry: string): { code: string; count: number } {
  const [code = "", count] = entry.split("-", 2);
  return { code, count: Number(count) || 0 };
}
