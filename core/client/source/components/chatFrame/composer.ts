import { html, nothing, type TemplateResult } from "lit";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { actionButtons } from "../../ui/actionButtons.ts";
import { icon, toolButton } from "../../ui/pieces.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import { Drafts } from "./drafts.ts";
import { inputHeight } from "./inputHeight.ts";
import { returnLostTexts } from "./lostTexts.ts";
import type { Conversation } from "./openDialog.ts";
import { type Quoted, quoting } from "./quoting.ts";
import { sender } from "./sendText.ts";

/** Where messages are written: the input with what belongs to it, its drafts, and what was sent from it. */
export function composer(conversation: Conversation, emojiList: OvEmojiList, sentText: () => void) {
  const { root, input, draw } = conversation;
  const drafts = new Drafts(root);
  const quotes = quoting(conversation);
  const { sendText, sent } = sender(conversation, emojiList);
  const checkLostTexts = returnLostTexts(conversation, { sent, drafts, quotes });
  const height = inputHeight(root, draw);

  function send(): void {
    const { quoted } = quotes;
    if (!sendText(input.value, quoted && { [quoted.kind]: quoted.index })) return;
    quotes.close();
    conversation.focus();
    if (quoted?.kind === "edit") return;
    input.value = "";
    keepDraft();
    sentText();
  }

  /** What stands in the place of a message is no draft. */
  function keepDraft(): void {
    const { dialog } = conversation;
    if (dialog && quotes.quoted?.kind !== "edit") drafts.keep(dialog.id, input.value);
  }
  input.addEventListener("input", keepDraft);
  inputButtons.addEventListener("change", draw);

  function closeQuoted(): void {
    quotes.close();
    conversation.focus();
  }

  return {
    quotes,
    sent,
    send,
    keepDraft,
    /** The user's rights, and with them his options, are known. */
    loadHeight: height.load,
    /** The dialog is about to leave the view. */
    leave() {
      quotes.close();
      keepDraft();
    },
    /** Another dialog is open. */
    start({ id }: OpenDialog) {
      sent.startRecall();
      input.value = "";
      drafts.find(id, (draft) => {
        // The user may have gone on, or have begun to write.
        if (conversation.dialog?.id === id && !input.value) input.value = draft;
      });
      queueMicrotask(checkLostTexts);
    },
    draw(): TemplateResult {
      const { dialog } = conversation;
      const { quoted } = quotes;
      input.placeholder = ovService.Lang(27);
      return html`${resizer({
        id: "inputResizerChatFrame",
        axis: "y",
        label: text("conversation.resizeInput"),
        behind: true,
        sized: () => document.getElementById("inputBox"),
        resize: height.resize,
        done: height.keep,
      })}
        <div id="inputBox" style="min-height: ${height.value}px">
          ${quoted ? quotedLine(quoted, closeQuoted) : nothing}
          <div class="ov-write">
            ${dialog && actionButtons(inputButtons, "left", dialog)} ${input}
            ${dialog && actionButtons(inputButtons, "right", dialog)}
            <button
              type="button"
              id="btnSendText"
              title=${ovService.Lang(19)}
              aria-label=${ovService.Lang(19)}
              @click=${send}
            >
              ${icon("paper-plane")}
            </button>
          </div>
        </div>`;
    },
  };
}

function quotedLine({ kind, author, text, picture }: Quoted, close: () => void): TemplateResult {
  const isReply = kind === "reply";
  return html`<div id=${isReply ? "replyBlockWrapper" : "editMessageWrapper"}>
    ${icon(isReply ? "reply" : "pencil")} ${picture ?? nothing}
    <span class="ov-item-text">
      <b class="ov-cut">${isReply ? author : ovService.Lang(761)}</b>
      <span class="ov-cut">${text}</span>
    </span>
    ${toolButton({ icon: "times", label: ovService.Lang(33), run: close })}
  </div>`;
}
