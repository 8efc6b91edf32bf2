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
 * Makes the input inert while the user has neither opened the dialog nor clicked into it, so that neither a returning
 * focus nor text meant for another dialog gets into it. A click or Tab enables it.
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

  const isLocked = () => conversation.isVisible && input.inert && !isKeyboardCovered();
  const onPointerDown = ({ target }: Event) =>
    isLocked() && (target as Element).closest("#ChatFrame") && enableConversationInput();
  addEventListener("pointerdown", onPointerDown, { capture: true });
  // An inert input leaves its clicks to the box around it.
  addEventListener("click", ({ target }) => {
    if ((target as Element).matches("#inputBox, #inputBox > .ov-write")) conversation.focus();
  });
  addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Tab" || event.ctrlKey || event.altKey || !isLocked()) return;
      enableConversationInput();
      if (document.activeElement !== document.body) return;
      event.preventDefault();
      conversation.focus();
    },
    { capture: true },
  );
}
