import { html } from "lit";
import { icon } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";
import { strips } from "../contributionPoints.ts";
import type { PendingMessage, PendingMessages } from "./pendingMessages.ts";

/** A working connection delivers a message sooner. */
const slowDeliveryMs = 1500;
const maxShownTexts = 3;

/**
 * Shows messages in flight below the conversation when the server is slow. It can take a minute to detect a lost
 * connection, and until then the text is neither in the input nor among the messages.
 */
export function createPendingStrip(sent: PendingMessages): { track(message: PendingMessage): void; refresh(): void } {
  let overdue: readonly PendingMessage[] = [];
  const inDialog = (id: string) => overdue.filter(({ dialog }) => dialog === id);

  strips.add({
    id: "lateTexts",
    group: "below",
    fits: ({ id }) => inDialog(id).length > 0,
    draw: ({ id }) => html`${icon("clock-o")}
      <span class="ov-item-text">
        <b>${text("unsent.mark")}</b>
        ${inDialog(id)
          .slice(-maxShownTexts)
          .map((message) => html`<span class="ov-cut">${message.text}</span>`)}
      </span>`,
  });

  function setOverdue(next: readonly PendingMessage[]): void {
    if (next.length === overdue.length) return;
    overdue = next;
    strips.changed();
  }

  return {
    track(message) {
      setTimeout(
        () => setOverdue([...overdue, ...sent.inFlight().filter((other) => other === message)]),
        slowDeliveryMs,
      );
    },
    /** Called when pending messages may have been acknowledged or returned. */
    refresh() {
      if (overdue.length) setOverdue(sent.inFlight().filter((message) => overdue.includes(message)));
    },
  };
}
