import { html } from "lit";
import { icon } from "../../ui/pieces.ts";
import { text } from "../../ui/texts.ts";
import { strips } from "../contributionPoints.ts";
import type { SentMessage, SentMessages } from "./sentMessages.ts";

/** On a line that works a message is back sooner, in milliseconds. */
const moment = 1500;
/** The latest say enough. */
const mostShown = 3;

/**
 * It can take a minute until a dead line is known as such. What was written meanwhile stands neither in the input nor among
 * the messages, so its dialog shows it below them.
 */
export function lateTexts(sent: SentMessages): { watch(message: SentMessage): void; changed(): void } {
  let late: readonly SentMessage[] = [];
  const inDialog = (id: string) => late.filter(({ dialog }) => dialog === id);

  strips.add({
    id: "lateTexts",
    group: "below",
    fits: ({ id }) => inDialog(id).length > 0,
    draw: ({ id }) => html`${icon("clock-o")}
      <span class="ov-item-text">
        <b>${text("unsent.mark")}</b>
        ${inDialog(id)
          .slice(-mostShown)
          .map((message) => html`<span class="ov-cut">${message.text}</span>`)}
      </span>`,
  });

  function show(next: readonly SentMessage[]): void {
    if (next.length === late.length) return;
    late = next;
    strips.changed();
  }

  return {
    watch(message) {
      setTimeout(() => show([...late, ...sent.onTheWay().filter((other) => other === message)]), moment);
    },
    /** Some may have arrived or come back. */
    changed() {
      if (late.length) show(sent.onTheWay().filter((message) => late.includes(message)));
    },
  };
}
