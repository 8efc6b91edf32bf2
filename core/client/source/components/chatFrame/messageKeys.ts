import type { MessageMenu } from "./messageMenu.ts";
import type { Conversation } from "./openDialog.ts";

/**
 * The messages without a mouse: the arrows go from one to the next, Enter opens the menu, Esc and the arrow below the last
 * lead back to the input. Above the first one older ones come in. Answers the way in.
 */
export function messageKeys(
  conversation: Conversation,
  output: HTMLElement,
  menu: MessageMenu,
  wantOlder: () => void,
): () => void {
  const messages = () => [...(conversation.frame?.container.querySelectorAll<HTMLElement>(".msgWrap") ?? [])];

  function choose(message: HTMLElement | undefined): void {
    if (!message) {
      wantOlder();
      return;
    }
    focusMessage(message);
  }

  output.addEventListener("keydown", (event) => {
    const target = event.target as HTMLElement;
    const message = target.closest<HTMLElement>(".msgWrap");
    // A file of several that were sent together, or the way to a quoted message.
    if (event.key === "Enter" && target.matches(".openOrDownloadFile, .quoteUserName")) target.click();
    if (!message) return;
    if (target !== message) {
      // Back from what stands in it.
      if (event.key !== "Escape") return;
      event.stopPropagation();
      focusMessage(message);
      return;
    }
    const all = messages();
    const at = all.indexOf(message);
    if (event.key === "ArrowUp") choose(all[at - 1]);
    else if (event.key === "ArrowDown" && all[at + 1]) choose(all[at + 1]);
    else if (event.key === "Enter") menu.open(message, message);
    else if (event.key === "Escape" || event.key === "ArrowDown") conversation.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  return () => {
    conversation.frame?.fold();
    choose(messages().at(-1));
  };
}

export function focusMessage(message: HTMLElement, options?: FocusOptions): void {
  message.tabIndex = -1;
  message.focus(options);
}
