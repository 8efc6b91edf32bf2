import { html } from "lit";
import { type Strip, strips } from "../../service/contributionPoints.ts";
import type { Content } from "../../ui/elements.ts";
import { repeat } from "../../ui/repeat.ts";
import type { Conversation } from "./openDialog.ts";

/** Draws what units show around or over the messages of the open dialog. */
export function conversationStrips(conversation: Conversation): (group: Strip["group"]) => Content {
  strips.addEventListener("change", conversation.draw);
  return (group) => {
    const { dialog } = conversation;
    const shown = dialog ? strips.offered(dialog, group) : [];
    return html`${repeat(
      shown,
      ({ id }) => id,
      (strip) => html`<div class="ov-strip ${group}" id=${strip.id}>${dialog && strip.draw(dialog)}</div>`,
    )}`;
  };
}
