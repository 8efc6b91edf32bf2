import { isMediaFullscreen } from "../../service/userAttention.ts";
import { floatingField } from "../../ui/floatingField.ts";
import { isTypingRedirectAllowed } from "../../ui/keyboardFocus.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { coveringWindow } from "../../ui/unsolicited.ts";
import { isEditKey, isTextKey } from "../../ui/userActivity.ts";
import type { Conversation } from "./openDialog.ts";

/** Elements that take typed text. The iframes show pages of the server, which have fields of their own. */
const writable = "input:not([type=checkbox], [type=file]), textarea, iframe";
/** Controls of calls and conferences, which float over the page. */
const callControls = ".floating-cpanel-host, .ov-media-window, .ov-call-card";
/** Elements that get the focus after a click beside their controls. */
const emptyAreas = "body, .ov-window, .ov-call-card";
/**
 * Elements in which typed text has no other meaning. A closed menu or dialog box keeps the focus while it fades out.
 */
const idleElements = `${emptyAreas}, :is(#ChatWrapper, .ov-window, ${callControls}) :not(${writable}, option),
  :is(vaadin-context-menu, vaadin-confirm-dialog):not([opened]) *`;
/** Text fields of pages that replace the conversation, such as a new broadcast. */
const pageText = "main > :not([hidden]) > .ov-page textarea";
/**
 * Buttons that don't need the focus. Others do: in lists the arrow keys go on from the focused button, and Space pauses
 * playback.
 */
const buttons = `:is(#ChatWrapper, ${callControls}) :is(button, vaadin-button):not(.ov-long-list *, .ov-frames *, select *)`;

/** Elements that Space and Enter press. */
const pressable = "button, vaadin-button, [role=listbox], [role=option]";

/**
 * Lets the user go on writing after a click anywhere: buttons don't take the focus from the text, and if another
 * element has taken it, the next typed character returns it.
 */
export function keepTypingFocus(conversation: Conversation): void {
  const { input } = conversation;

  function textInView(): HTMLElement | undefined {
    if (isMediaFullscreen() || !isTypingRedirectAllowed()) return undefined;
    const window = coveringWindow();
    if (window) return window.querySelector("textarea") ?? undefined;
    const other = floatingField() ?? document.querySelector<HTMLElement>(pageText);
    return other ?? (conversation.isVisible ? input : undefined);
  }
  const focusText = () => textInView()?.focus({ preventScroll: true });

  /** The element that the last click has focused, until a key is pressed. */
  let clickedElement: Element | null = null;
  const onClick = ({ detail, button }: MouseEvent) => {
    clickedElement = detail || button === 2 ? document.activeElement : null;
    if (clickedElement) isTypingText = false;
  };

  /**
   * Whether the last key typed a character. The next Space or Enter then belongs to the sentence and must not press a
   * button, nor open a dialog from the list beside a page, which would get the rest of the sentence.
   */
  let isTypingText = false;

  /** In an open menu, shortcuts and typed text are meant for the page, and close the menu. */
  function onMenuKey(event: KeyboardEvent): void {
    const { key, ctrlKey, altKey } = event;
    const isOpenedByClick = clickedElement !== null;
    // Text may follow a shortcut such as Ctrl+C.
    if (!ctrlKey) clickedElement = null;
    // Ctrl+Enter belongs to the menu like Enter: it might send an unfinished text.
    const isShortcut = (ctrlKey || altKey || /^F\d/.test(key)) && key !== "Enter" && !isTextKey(event);
    if (isShortcut && conversation.root.hotKeyDispatcher.isBound(event)) {
      event.stopImmediatePropagation();
      closeMenu();
      // Dispatches a copy, because the menu blocks all shortcuts until the next keystroke.
      if (!document.activeElement?.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
      return;
    }
    // In a menu that was opened with the keyboard, letters choose an entry.
    const isWriting = isTextKey(event) || isEditKey(event) || key === "Backspace";
    if (!isOpenedByClick || !isWriting || !textInView()) return;
    // Undo and redo work in the input at once.
    if (!isEditKey(event)) event.stopImmediatePropagation();
    closeMenu();
    focusText();
  }

  const onKeydown = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    // These keys precede a capital letter or another keyboard layout.
    if (["Shift", "CapsLock", "Control", "Alt", "AltGraph", "Meta"].includes(key)) return;
    const focused = document.activeElement;
    const endsWord = isTypingText && (key === " " || key === "Enter") && focused?.matches(pressable);
    if (key !== " " && key !== "Backspace") isTypingText = isTextKey(event);
    if (focused?.closest("vaadin-context-menu[opened]")) return onMenuKey(event);
    const isFocusedByKey = focused !== clickedElement && focused !== document.body;
    const isEmptyAreaClicked = focused === clickedElement && focused?.matches(emptyAreas);
    clickedElement = null;
    if (endsWord && (!textInView() || focused?.closest("vaadin-confirm-dialog"))) {
      event.preventDefault();
      event.stopImmediatePropagation();
      return;
    }
    if (!focused?.matches(idleElements)) return;
    // In lists, Backspace has a meaning of its own.
    const isCorrection = key === "Backspace" && focused === document.body;
    if ((isTextKey(event) || isEditKey(event) || isCorrection) && key !== " ") return focusText();
    const text = textInView();
    // If the user has moved the focus with the keyboard, Space and Enter press the focused element.
    if (!text || isFocusedByKey || ctrlKey || altKey || metaKey || !(key === " " || key === "Enter")) return;
    // The lists beside the message handle Space themselves.
    if (text === input && (!input.value || focused.closest(".ov-long-list, .ov-frames"))) return;
    if (text === input && key === "Enter") {
      // Enter may have been meant for the clicked element. After a click on an empty area it only focuses the input,
      // and the next one sends.
      if (!isEmptyAreaClicked) return;
      event.preventDefault();
    }
    focusText();
    // The key only types: it must neither press the same button again nor publish a notice.
    event.stopImmediatePropagation();
  };

  const onMousedown = (event: MouseEvent) => {
    const target = event.target as Element;
    const isButton = target.closest(buttons) !== null;
    const isCall = target.closest(callControls) !== null;
    // A user who mutes the microphone goes on writing, even after a click on a message.
    if (isButton && isCall && document.activeElement?.matches(idleElements)) focusText();
    const { activeElement } = document;
    // A form may react when its field loses the focus. A call doesn't depend on that.
    const isWriting = activeElement === input || (isCall && activeElement?.matches(writable));
    // While pictures fill the window there is no text to write, and no button there needs the focus.
    if (isMediaFullscreen() ? activeElement !== document.body : !isWriting) return;
    if (isButton) event.preventDefault();
    // The input gets the focus back when the pictures are reduced again.
    if (target.closest("#minMaxScreen")) (activeElement as HTMLElement).blur();
    if (!target.closest("#ChatWrapper label:has([type=checkbox])")) return;
    // A switch takes the focus when it is clicked.
    target.addEventListener("click", () => setTimeout(() => conversation.focus()), { once: true });
  };

  document.addEventListener("click", onClick, { capture: true });
  document.addEventListener("contextmenu", onClick, { capture: true });
  document.addEventListener("keydown", onKeydown, { capture: true });
  document.addEventListener("mousedown", onMousedown);
  // After choosing a day with the mouse, the user is done with that field. Text typed there would be lost.
  document.addEventListener("date-tap", focusText);
  conversation.root.$on("on_mainWindowFocused", (_event, [hasScrolled]) => {
    // After a click in a message and scrolling, Shift and a click select everything in between.
    if (hasScrolled) return;
    // Leaves the focus in any other field where the user was writing.
    if (document.activeElement === document.body && !getSelection()?.toString().trim()) focusText();
  });
}
