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
    message.tabIndex = -1;
    message.focus();
  }

  output.addEventListener("keydown", (event) => {
    const message = event.target as HTMLElement;
    // A file of several that were sent together.
    if (event.key === "Enter" && message.matches(".openOrDownloadFile")) message.click();
    if (!message.matches(".msgWrap")) return;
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
  return () => choose(messages().at(-1));
}
