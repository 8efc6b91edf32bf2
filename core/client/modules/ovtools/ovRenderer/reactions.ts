/** Draws the reactions below a message and the list to choose one from. */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { ovService } from "../ovService/ovServices.ts";
import { personPicture } from "./authors.ts";
import type { DrawContext } from "./drawing.ts";
import { readReactions } from "./messageBodies.ts";
import type { Reactions } from "./messageRecord.ts";
import { hasPicture } from "./ovEmojiList.ts";

/** In the order in which they are offered. */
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

/** Up to this many users are shown with their avatars, more only as a number. */
const maxPictures = 3;

export interface ReactionContext extends Pick<DrawContext, "getDisplayName"> {
  /** Whether the user has the right to react. */
  mayReact: boolean;
}

/**
 * The click handler reads the message's number from the element three levels above the emoji, so the emoji must always
 * be nested equally deep.
 */
export function drawReactions(source: Reactions | undefined, { getDisplayName, mayReact }: ReactionContext): Markup {
  const { Total, Details = {} } = readReactions(source);
  // Draws each emoji once, even if the sender lists it repeatedly or writes its code differently.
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
 * Adds the list of reactions when the pointer reaches its button: sixteen images for every message would be most of the
 * dialog's elements.
 */
export function offerReactions(button: Element): void {
  const isFirst = button.classList.contains("emjFirstSelect");
  const place = isFirst ? button : button.parentElement;
  if (!place || place.querySelector(".emjAllSmiles")) return;
  const taken = new Set([...place.querySelectorAll(".emjClick")].map((picture) => picture.getAttribute("code")));
  const available = reactionCodes.filter((code) => !taken.has(code));
  place.insertAdjacentHTML("beforeend", markup`<span class="emjAllSmiles">${available.map(reaction)}</span>`.text);
}

function reaction(code: string): Markup {
  return ovService.insertSmileyImg(code, "emjClick");
}

/** Splits "1F44D-3" into the code and the number of users. */
function splitEntry(entry: string): { code: string; count: number } {
  const [code = "", count] = entry.split("-", 2);
  return { code, count: Number(count) || 0 };
}
