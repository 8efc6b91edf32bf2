import { isFilledByPictures } from "../../service/looking.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { isPageCovered } from "../../ui/pageWindow.ts";
import { isText, refuseWords } from "../../ui/passTyping.ts";
import { isTypingAhead } from "../../ui/typedAhead.ts";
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

/** Whoever writes goes on with his text, whatever he has clicked on meanwhile. */
export function writeOn(conversation: Conversation): void {
  const { input } = conversation;

  /** Where letters go that have no other meaning. */
  function textInView(): HTMLTextAreaElement | undefined {
    const other = document.querySelector<HTMLTextAreaElement>(isPageCovered() ? windowText : pageText);
    return other ?? (conversation.isVisible && !isPageCovered() ? input : undefined);
  }

  // Whoever begins to write or pastes means the input, also after a click on a message or a button of the window.
  document.addEventListener("keydown", ({ key, code, ctrlKey, shiftKey, altKey, metaKey }) => {
    const isTyped = key.length === 1 && key !== " " && !ctrlKey;
    const isPaste = (code === "KeyV" && ctrlKey) || (key === "Insert" && shiftKey);
    if (altKey || metaKey || !(isTyped || isPaste) || isFilledByPictures()) return;
    if (document.activeElement?.matches(idlePlaces)) textInView()?.focus({ preventScroll: true });
  });
  /** Has had the keyboard since the mouse pressed it. */
  let pressed: Element | null = null;
  const press = ({ detail, button }: MouseEvent) => {
    pressed = detail || button === 2 ? document.activeElement : null;
  };
  document.addEventListener("click", press, { capture: true });
  document.addEventListener("contextmenu", press, { capture: true });
  // The next blank is for the text, too, and doesn't press the same once more. Lists beside a conversation keep it.
  const goOn = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    // A capital, or another language, begins with one of these.
    if (["Shift", "Alt", "AltGraph"].includes(key)) return;
    const before = document.activeElement;
    const last = pressed;
    pressed = null;
    // Whoever looks into a menu with the mouse and then writes chooses no entry by that.
    const isInMenu = last !== null && before?.closest("vaadin-context-menu[opened]");
    const text = isInMenu && isText(event) && !isFilledByPictures() && textInView();
    if (text) {
      event.stopImmediatePropagation();
      closeMenu();
      text.focus({ preventScroll: true });
      return;
    }
    // What was pressed may be gone.
    const isPressed = last !== null && (before === last || before === document.body);
    if (!["Enter", " "].includes(key) || ctrlKey || altKey || metaKey || isFilledByPictures()) return;
    if (!before?.matches(idlePlaces)) return;
    const field = textInView();
    // A select finds its choices by their words.
    if (!field) return before.matches("select") ? undefined : refuseWords(event);
    // Enter would send it. Only whoever has muted himself, or the like, means that.
    const isSent = key === "Enter" && before.closest(callPlaces) !== null;
    const isWrittenOn = key === " " && !before.closest(".ov-long-list, .ov-frames");
    const isMeant = field !== input || (input.value && (isSent || isWrittenOn));
    if (!isPressed || !isMeant) return;
    field.focus({ preventScroll: true });
    event.stopImmediatePropagation();
    if (isSent && !field.dispatchEvent(new KeyboardEvent("keydown", event))) event.preventDefault();
  };
  document.addEventListener("keydown", goOn, { capture: true });
  // Whoever has chosen a day with the mouse is through with its field: what he writes next is lost there.
  document.addEventListener("date-tap", () => textInView()?.focus({ preventScroll: true }));
  // A click on a button of the window leaves the keyboard to whoever writes: his next blank would press it once more.
  document.addEventListener("mousedown", (event) => {
    const target = event.target as Element;
    const { activeElement } = document;
    // An impatient click ends no wait, unless it is for another field.
    if (isTypingAhead()) {
      if (!target.closest(`${writable}, select`)) event.preventDefault();
      return;
    }
    // A form may wait for its field to be left; a call doesn't.
    const writes = activeElement === input || (activeElement?.matches(writable) && target.closest(callPlaces));
    // Nobody writes behind pictures that fill the window, and no button there needs the keyboard.
    if (isFilledByPictures() ? activeElement !== document.body : !writes) return;
    if (target.closest(buttons)) event.preventDefault();
    // The input has it back when the pictures are smaller again.
    if (target.closest("#minMaxScreen")) (activeElement as HTMLElement).blur();
    if (!target.closest("#ChatWrapper label:has([type=checkbox])")) return;
    // A switch takes it with the click.
    target.addEventListener("click", () => setTimeout(() => conversation.focus()), { once: true });
  });
}
