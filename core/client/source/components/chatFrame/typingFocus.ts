import { isMediaFullscreen } from "../../service/userAttention.ts";
import { isTypingRedirectAllowed } from "../../ui/keyboardFocus.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { isPageCovered } from "../../ui/unsolicited.ts";
import { isPasteKey, isTextKey } from "../../ui/userActivity.ts";
import type { Conversation } from "./openDialog.ts";

/** Where somebody writes. The pages of the server have fields of their own. */
const writable = "input:not([type=checkbox], [type=file]), textarea, iframe";
/** The controls of calls and conferences lie over the page. */
const callPlaces = ".floating-cpanel-host, .ov-media-window";
/** Where letters have no other meaning. A menu or a question that has had its answer keeps the focus while it fades away. */
const idlePlaces = `body, .ov-window, :is(#ChatWrapper, .ov-window, ${callPlaces}) :not(${writable}, option),
  :is(vaadin-context-menu, vaadin-confirm-dialog):not([opened]) *`;
/** What is written in a window over the page, or on a page that stands in place of the conversation, such as a broadcast. */
const windowText = ".ov-window textarea";
const pageText = "main > :not([hidden]) > .ov-page textarea";
/** Those that have no use for the keyboard. In lists the arrows go on from them, and a blank halts what is played. */
const buttons = `:is(#ChatWrapper, ${callPlaces}) :is(button, vaadin-button):not(.ov-long-list *, .ov-frames *, select *)`;

/**
 * Whoever writes goes on with his text, whatever he has clicked on meanwhile: buttons leave him the keyboard, and where
 * something else has taken it, the next key that writes is for the text all the same.
 */
export function keepTypingFocus(conversation: Conversation): void {
  const { input } = conversation;

  function textInView(): HTMLTextAreaElement | undefined {
    if (isMediaFullscreen() || !isTypingRedirectAllowed()) return undefined;
    const isCovered = isPageCovered();
    const other = document.querySelector<HTMLTextAreaElement>(isCovered ? windowText : pageText);
    return other ?? (conversation.isVisible && !isCovered ? input : undefined);
  }
  const goToText = () => textInView()?.focus({ preventScroll: true });

  /** Has had the keyboard since the last click, and no key yet. */
  let clicked: Element | null = null;
  const noteClick = ({ detail, button }: MouseEvent) => {
    clicked = detail || button === 2 ? document.activeElement : null;
    if (clicked) isSentence = false;
  };

  /** The key before was a letter: a sentence answers and presses nothing with its blanks and its end. */
  let isSentence = false;

  const hearKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    // A capital, or another language, begins with one of these.
    if (["Shift", "Alt", "AltGraph"].includes(key)) return;
    const focused = document.activeElement;
    const endsWord = isSentence && (key === " " || key === "Enter") && focused?.matches("button, vaadin-button");
    if (key !== " ") isSentence = isTextKey(event);
    const isLedByKeys = focused !== clicked && focused !== document.body;
    const isBesideAll = focused === document.body && clicked === focused;
    const isInMenu = clicked !== null && focused?.closest("vaadin-context-menu[opened]");
    clicked = null;
    // Whoever looks into a menu with the mouse and then writes chooses no entry by that.
    if (isInMenu && isTextKey(event) && textInView()) {
      event.stopImmediatePropagation();
      closeMenu();
      goToText();
      return;
    }
    if (endsWord && (!textInView() || focused?.closest("vaadin-confirm-dialog"))) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    if (!focused?.matches(idlePlaces)) return;
    if (isPasteKey(event) || (isTextKey(event) && key !== " ")) return goToText();
    const text = textInView();
    // Whoever has come with the keys presses what he has come to.
    if (!text || isLedByKeys || ctrlKey || altKey || metaKey || !(key === " " || key === "Enter")) return;
    // The lists beside the message have a use for the blank.
    if (text === input && (!input.value || focused.closest(".ov-long-list, .ov-frames"))) return;
    if (text === input && key === "Enter") {
      // It may have been meant for something else. Whoever has clicked beside everything before sends with the next one.
      if (!isBesideAll) return;
      event.preventDefault();
    }
    goToText();
    // It writes, and neither presses the same once more nor publishes a notice.
    event.stopImmediatePropagation();
  };

  const leaveKeyboard = (event: MouseEvent) => {
    const target = event.target as Element;
    const isButton = target.closest(buttons) !== null;
    const isCall = target.closest(callPlaces) !== null;
    // Whoever mutes himself writes on, also when he has clicked on a message before.
    if (isButton && isCall && document.activeElement?.matches(idlePlaces)) goToText();
    const { activeElement } = document;
    // A form may wait for its field to be left; a call doesn't.
    const writes = activeElement === input || (isCall && activeElement?.matches(writable));
    // Nobody writes behind pictures that fill the window, and no button there needs the keyboard.
    if (isMediaFullscreen() ? activeElement !== document.body : !writes) return;
    if (isButton) event.preventDefault();
    // The input has it back when the pictures are smaller again.
    if (target.closest("#minMaxScreen")) (activeElement as HTMLElement).blur();
    if (!target.closest("#ChatWrapper label:has([type=checkbox])")) return;
    // A switch takes it with the click.
    target.addEventListener("click", () => setTimeout(() => conversation.focus()), { once: true });
  };

  document.addEventListener("click", noteClick, { capture: true });
  document.addEventListener("contextmenu", noteClick, { capture: true });
  document.addEventListener("keydown", hearKey, { capture: true });
  document.addEventListener("mousedown", leaveKeyboard);
  // Whoever has chosen a day with the mouse is through with its field: what he writes next is lost there.
  document.addEventListener("date-tap", goToText);
}
