import { announce } from "../../ui/announce.ts";
import { followKeyboard, mayWrite, takeKeyboard } from "../../ui/keyboard.ts";
import { text } from "../../ui/texts.ts";
import type { Conversation } from "./openDialog.ts";

/**
 * The input is closed while the dialog is not its user's own: he hasn't opened it, nor gone into it. No focus, no window
 * that gives the focus back and no letter that was meant for somebody else can reach it then. A click or Tab leads in.
 */
export function ownInput(conversation: Conversation): void {
  const { input, draw } = conversation;
  let hadFocus = false;

  followKeyboard(() => {
    if (input.inert === !mayWrite()) return;
    input.inert = !mayWrite();
    if (input.inert) {
      hadFocus = document.activeElement === input;
      input.blur();
      if (conversation.isVisible) announce(text("input.enter"));
    } else if (hadFocus && document.activeElement === document.body) input.focus({ preventScroll: true });
    draw();
  });

  const isClosed = () => conversation.isVisible && input.inert;
  /** The place where he writes, below the input: that takes no click while it is closed. */
  const isInside = ({ target }: Event) => (target as Element).closest("#ChatFrame") !== null;
  addEventListener(
    "pointerdown",
    (event) => {
      if (!isClosed() || !isInside(event)) return;
      takeKeyboard();
      // The click itself would take the focus away again.
      addEventListener("click", () => conversation.focus(), { once: true });
    },
    { capture: true },
  );
  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Tab" || event.ctrlKey || event.altKey || !isClosed()) return;
      takeKeyboard();
      if (document.activeElement !== document.body) return;
      event.preventDefault();
      conversation.focus();
    },
    { capture: true },
  );
}
