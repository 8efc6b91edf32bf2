import { announce } from "../../ui/announce.ts";
import {
  enableConversationInput,
  isConversationInputEnabled,
  isKeyboardCovered,
  onConversationInputChange,
} from "../../ui/keyboardFocus.ts";
import { text } from "../../ui/texts.ts";
import type { Conversation } from "./openDialog.ts";

/**
 * The input is closed while the dialog is not its user's own: he hasn't opened it, nor gone into it. No focus, no window
 * that gives the focus back and no letter that was meant for somebody else can reach it then. A click or Tab leads in.
 */
export function lockInput(conversation: Conversation): void {
  const { input, draw } = conversation;
  let hadFocus = false;

  onConversationInputChange(() => {
    if (input.inert === !isConversationInputEnabled()) return;
    input.inert = !isConversationInputEnabled();
    if (input.inert) {
      hadFocus = document.activeElement === input;
      input.blur();
      if (conversation.isVisible) announce(text("input.enter"));
    } else if (hadFocus && document.activeElement === document.body) input.focus({ preventScroll: true });
    draw();
  });

  const isClosed = () => conversation.isVisible && input.inert && !isKeyboardCovered();
  const enter = ({ target }: Event) =>
    isClosed() && (target as Element).closest("#ChatFrame") && enableConversationInput();
  addEventListener("pointerdown", enter, { capture: true });
  // While it is closed, the input leaves its clicks to the box around it.
  addEventListener("click", ({ target }) => {
    if ((target as Element).matches("#inputBox, #inputBox > .ov-write")) conversation.focus();
  });
  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Tab" || event.ctrlKey || event.altKey || !isClosed()) return;
      enableConversationInput();
      if (document.activeElement !== document.body) return;
      event.preventDefault();
      conversation.focus();
    },
    { capture: true },
  );
}
