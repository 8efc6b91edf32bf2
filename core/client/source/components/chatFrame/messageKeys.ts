import type { MessageMenu } from "./messageMenu.ts";
import type { Conversation } from "./openDialog.ts";

/**
 * Keyboard navigation in the messages. The arrow keys go from one to the next, Enter opens the menu, Esc and the down
 * arrow at the last one return to the input, and the up arrow at the first one loads older messages. Returns the
 * function that focuses the last message.
 */
export function messageKeys(
  conversation: Conversation,
  output: HTMLElement,
  menu: MessageMenu,
  requestOlder: () => void,
): () => void {
  const messages = () => [...(conversation.frame?.container.querySelectorAll<HTMLElement>(".msgWrap") ?? [])];

  function focusOrLoad(message: HTMLElement | undefined): void {
    if (!message) {
      requestOlder();
      return;
    }
    focusMessage(message);
  }

  output.addEventListener("keydown", (event) => {
    const target = event.target as HTMLElement;
    const message = target.closest<HTMLElement>(".msgWrap");
    // One of several files that were sent together, or the link to a quoted message.
    if (event.key === "Enter" && target.matches(".openOrDownloadFile, .quoteUserName")) target.click();
    if (!message) return;
    if (target !== message) {
      // From an element inside the message, Esc returns to the message.
      if (event.key !== "Escape") return;
      event.stopPropagation();
      focusMessage(message);
      return;
    }
    const all = messages();
    const at = all.indexOf(message);
    if (event.key === "ArrowUp") focusOrLoad(all[at - 1]);
    else if (event.key === "ArrowDown" && all[at + 1]) focusOrLoad(all[at + 1]);
    else if (event.key === "Enter") menu.open(message, message);
    else if (event.key === "Escape" || event.key === "ArrowDown") conversation.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  return () => {
    conversation.frame?.layOut();
    focusOrLoad(messages().at(-1));
  };
}

export function focusMessage(message: HTMLElement, options?: FocusOptions): void {
  message.tabIndex = -1;
  message.focus(options);
}
