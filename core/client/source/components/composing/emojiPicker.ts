import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { characterOf, type OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type Markup, markup } from "../../ui/markup.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";

/** Distance to the button, in pixels. */
const gapPx = 10;

interface Smiles {
  toggle(button: Element): void;
}

/**
 * The emoji picker, with the ones that the user sends most in front. It stays open for several choices, until a click
 * elsewhere.
 */
export function createEmojiPicker(root: RootScope, emojiList: OvEmojiList, insert: (emoji: string) => void): Smiles {
  const panel = document.createElement("div");
  panel.id = "smilesWindow";
  panel.popover = "manual";
  panel.setAttribute("role", "dialog");
  panel.addEventListener("click", ({ target }) => {
    const cell = (target as Element).closest("button");
    if (cell) insert(cell.value);
  });
  panel.addEventListener("keydown", gridKeys);
  let opened: AbortController | undefined;

  function open(button: Element): void {
    const favorites = emojiList.getFavorites(ovConst.maxFavoriteEmoji);
    panel.ariaLabel = text("smiles.title");
    panel.innerHTML =
      markup`${favorites.length > 0 && markup`${favorites.map(cell)}<hr>`}${emojiList.getAllEmoji().map(cell)}`.text;
    document.body.append(panel);
    panel.showPopover();
    const { left, top } = button.getBoundingClientRect();
    panel.style.left = `${Math.max(Math.min(left, innerWidth - panel.offsetWidth), 0)}px`;
    panel.style.top = `${Math.max(top - gapPx - panel.offsetHeight, 0)}px`;
    panel.scrollTop = 0;
    if (button.matches(":focus-visible")) panel.querySelector("button")?.focus();

    opened = new AbortController();
    const { signal } = opened;
    const closeOutside = ({ target }: Event) => {
      if (!panel.contains(target as Node) && !button.contains(target as Node)) close();
    };
    document.addEventListener("pointerdown", closeOutside, { capture: true, signal });
    // Enter in the input sends the message, which also closes the picker.
    document.addEventListener("keydown", (event) => event.key === "Enter" && closeOutside(event), {
      capture: true,
      signal,
    });
    addEventListener("resize", close, { signal });
    root.$on("fillChatFrame", close, { signal });
    root.$on("hideChatFrame", close, { signal });
    root.hotKeyDispatcher.addPreset(panel.id, [{ key: ovConst.keyCodes.esc, func: close, lockPrev: true }], document);
  }

  function close(): void {
    if (!opened) return;
    opened.abort();
    opened = undefined;
    root.hotKeyDispatcher.removePreset(panel.id);
    panel.remove();
  }

  return { toggle: (button) => (opened ? close() : open(button)) };
}

function cell(row: string): Markup {
  const [code = "", title] = row.split("|");
  const source = `modules/smileys/${code.replace("&#x", "")}.png`;
  return markup`<button type="button" value="${characterOf(row)}" title="${title}"><img class="emojiSize" src="${source}"
    alt="" loading="lazy"></button>`;
}
