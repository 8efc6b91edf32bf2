import { isMediaFullscreen } from "../../service/userAttention.ts";
import { floatingField } from "../../ui/floatingField.ts";
import { isTypingRedirectAllowed } from "../../ui/keyboardFocus.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { coveringWindow } from "../../ui/unsolicited.ts";
import { isEditKey, isTextKey } from "../../ui/userActivity.ts";
import type { Conversation } from "./openDialog.ts";

/**
 * Elements that keep typed text. In the open list of a select, it chooses an option. The iframes show pages of the
 * server, which have fields of their own.
 */
const fields = ":read-write, option, iframe";
/** Modal boxes without a text field. A closed one keeps the focus while it fades out. */
const boxes = ":is(vaadin-confirm-dialog, .ov-lock)[opened], .ov-news";
/** Text fields of pages that replace the conversation, such as a new broadcast. */
const pageText = "main > :not([hidden]) > .ov-page textarea";
/** A click there moves the focus: the arrow keys go on from the clicked element, and Space pauses playback. */
const lists = ".ov-long-list, .ov-frames";
/** Elements that get the focus after a click beside their controls. Space and Enter don't press them. */
const areas = "body, .ov-window";
/** Calls and conferences over the page. A click there leaves the focus in a text field: people write during a call. */
const callControls = ".ov-call-panel, .floating-cpanel-host, .ov-media-window, .ov-call-card";

/**
 * Lets the user go on writing after a click anywhere: buttons don't take the focus from the text, and if another
 * element has taken it, the next typed character returns it.
 */
export function keepTypingFocus(conversation: Conversation): void {
  const { input } = conversation;
  /** What the user did last: clicked, typed a character, or pressed another key. */
  let lastAction: "click" | "text" | "key" = "key";

  /** Returns the field for text that is typed outside of any. Only what is in front can have it. */
  function textInFront(): HTMLElement | undefined {
    if (isMediaFullscreen() || !isTypingRedirectAllowed() || document.activeElement?.closest(boxes)) return undefined;
    const window = coveringWindow();
    if (window) return window.querySelector("textarea") ?? undefined;
    const other = floatingField() ?? document.querySelector<HTMLElement>(pageText);
    return other ?? (conversation.isVisible && !input.inert ? input : undefined);
  }
  const focusText = () => textInFront()?.focus({ preventScroll: true });

  const onKeydown = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    // These keys precede a capital letter, another keyboard layout or a shortcut.
    if (["Shift", "CapsLock", "Control", "Alt", "AltGraph", "Meta"].includes(key)) return;
    const before = lastAction;
    const isShortcutAfterClick = ctrlKey && before === "click"; // such as Ctrl+C, which text may follow
    if (key !== " " && key !== "Backspace" && !isShortcutAfterClick) lastAction = isTextKey(event) ? "text" : "key";
    const focused = document.activeElement;
    if (!focused || focused.matches(fields)) return;
    if (focused.closest("vaadin-context-menu[opened]")) return onMenuKey(event, before === "click");

    if ((key !== " " && key !== "Enter") || ctrlKey || altKey || metaKey) {
      // In lists, Backspace has a meaning of its own.
      if (isTextKey(event) || isEditKey(event) || (key === "Backspace" && focused === document.body)) focusText();
      return;
    }

    // Space and Enter press what the user has reached with the keyboard.
    if (before === "key" && focused !== document.body) return;
    const text = textInFront();
    // Beside the message, they also press a clicked element. Once a message is begun, Space only does so in a list.
    const isForElement = !input.value || (key === "Enter" ? !focused.matches(areas) : focused.closest(lists));
    if (text === input && isForElement) return;
    // Otherwise they belong to the text.
    if (text) {
      text.focus({ preventScroll: true });
      // After a click on an empty area, the next Enter sends the message.
      if (text === input && key === "Enter") event.preventDefault();
    } else if (before === "text" && !focused.matches("select")) {
      // No text field takes what the user types. The end of a word must not press a button or open a dialog.
      event.preventDefault();
    } else return;
    event.stopImmediatePropagation();
  };

  /** In an open menu, shortcuts and typed text are meant for the page, and close the menu. */
  function onMenuKey(event: KeyboardEvent, isOpenedByClick: boolean): void {
    const { key, ctrlKey, altKey } = event;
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
    if (!isOpenedByClick || !isWriting) return;
    closeMenu();
    focusText();
    // Undo and redo work in the input at once.
    if (!isEditKey(event)) event.stopImmediatePropagation();
  }

  const onMousedown = (event: MouseEvent) => {
    lastAction = "click";
    const target = event.target as Element;
    const button = target.closest("button, vaadin-button");
    const isCall = target.closest(callControls) !== null;
    if (!isCall && (!button || button.closest(`${lists}, select, .ov-free-window`))) return;
    // A user who mutes the microphone goes on writing, even after a click on a message.
    if (isCall && button && !document.activeElement?.matches(fields)) focusText();
    // A form may react when its field loses the focus. A call doesn't depend on that.
    if (isCall || document.activeElement === input) event.preventDefault();
    // The input gets the focus back when the pictures are reduced again.
    if (button?.id === "minMaxScreen") (document.activeElement as HTMLElement).blur();
  };

  document.addEventListener("keydown", onKeydown, { capture: true });
  document.addEventListener("mousedown", onMousedown, { capture: true });
  // Screen readers click without the mouse. Like a key, that leaves Space and Enter to the clicked element.
  document.addEventListener(
    "click",
    ({ detail }) => {
      if (!detail) lastAction = "key";
    },
    { capture: true },
  );
  // After choosing a day or ticking a box with the mouse, the user is done with that field. The text of a page only
  // gets the focus with the next key, so that Enter doesn't publish it.
  const leaveField = () => {
    const text = textInFront();
    if (text === input) focusText();
    else if (text) (document.activeElement as HTMLElement).blur();
  };
  document.addEventListener("date-tap", leaveField);
  document.addEventListener("change", ({ target }) => {
    if (lastAction === "click" && (target as Element).matches("[type=checkbox]")) leaveField();
  });
  conversation.root.$on("on_mainWindowFocused", (_event, [hasScrolled]) => {
    // After a click in a message and scrolling, Shift and a click select everything in between.
    if (hasScrolled) return;
    // Leaves the focus in any other field where the user was writing.
    if (document.activeElement === document.body && !getSelection()?.toString().trim()) focusText();
  });
}
