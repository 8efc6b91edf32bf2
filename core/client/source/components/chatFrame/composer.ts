import { html, nothing, type TemplateResult } from "lit";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import type { DraftEdit } from "../../service/outbox/drafts.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { drawnMessage } from "../../service/ovMessageRender/drawnMessages.ts";
import { actionButtons } from "../../ui/actionButtons.ts";
import { icon, toolButton } from "../../ui/elements.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import { inputHeight } from "./inputHeight.ts";
import type { Conversation } from "./openDialog.ts";
import { type Quoted, quoting } from "./quoting.ts";
import { SentTextHistory } from "./sentTextHistory.ts";
import { undoHistory } from "./undoHistory.ts";

interface Parts {
  outbox: Outbox;
  emojiList: OvEmojiList;
}

/**
 * From this length on the text is shown in a system font. With the client's own fonts, each keystroke in a long line
 * takes seconds.
 */
const minLongTextLength = 5000;

/** The input with its buttons, the message that it answers or edits, and unsent edits. */
export function composer(conversation: Conversation, { outbox, emojiList }: Parts) {
  const { root, input, draw } = conversation;
  const { drafts } = outbox;
  const sentTexts = new SentTextHistory();
  const quotes = quoting(conversation, drafts);
  const height = inputHeight(root, draw);
  /** The messages that reply drafts answer, for dialogs that are not shown. */
  const replyTargets = new Map<string, Quoted>();
  // First, because its event handlers must run before those that read the text.
  const resetUndo = undoHistory(input, () => (quotes.quoted?.kind === "edit" ? quotes.quoted.index : undefined));

  function send(): void {
    const { dialog } = conversation;
    const { quoted } = quotes;
    const written = input.value.trim();
    if (!dialog) return;
    // The edit leaves the drafts at the moment when it goes to the outbox, so it is never in both.
    drafts.replaceEdit(dialog.id, quoted?.change);
    if (written && !outbox.sendText(dialog.id, written, quoted ? { [quoted.kind]: quoted.index } : {})) {
      keepDraft();
      // The unsent edit is shown above the input, apart from the next text.
      if (quoted?.kind === "edit") quotes.close();
      // The next text starts on a new line, as it does after returned texts.
      conversation.focus(input.value.length);
      if (/[^\n]$/.test(input.value)) conversation.insert("\n");
      keepDraft();
      return;
    }
    if (written) {
      sentTexts.add(dialog.id, written);
      emojiList.trackEmojisInText(written);
      root.$broadcast("playSound", ["EnterBtn"]);
    }
    quotes.discard();
    conversation.focus();
    if (quoted?.kind === "edit") return;
    input.value = "";
    keepDraft();
    root.$broadcast("showNewest", [dialog.id]);
  }

  function keepDraft(): void {
    const { dialog } = conversation;
    const { quoted } = quotes;
    if (!dialog) return;
    if (quoted?.kind !== "edit") {
      drafts.setText(dialog.id, input.value);
      return;
    }
    const change = input.value === quoted.text ? undefined : { index: quoted.index, text: input.value };
    drafts.replaceEdit(dialog.id, quoted.change, change);
    quoted.change = change;
  }
  input.addEventListener("input", keepDraft);
  input.addEventListener("beforeinput", ({ data }) => {
    // Isn't removed when the text gets shorter, since undo may restore the long text.
    if (input.value.length + (data?.length ?? 0) > minLongTextLength) input.classList.add("ov-long-text");
  });
  inputButtons.addEventListener("change", draw);

  function showDraft({ id }: OpenDialog): void {
    const afterCaret = input.value.length - input.selectionEnd;
    input.value = drafts.text(id);
    // Keeps the caret in place while the user types: returned text is inserted above it.
    const caret = Math.max(input.value.length - afterCaret, 0);
    input.setSelectionRange(caret, caret);
  }

  root.$on("draftChanged", (_event, [changed, { reply } = {}]) => {
    const { dialog, frame } = conversation;
    const { quoted } = quotes;
    if (dialog?.id !== changed) return;
    draw();
    if (quoted?.kind === "edit") {
      // The edit in progress was delivered after all.
      if (quoted.change && !drafts.edits(changed).includes(quoted.change)) quotes.close();
      return;
    }
    const isFree = !quoted && !input.value;
    showDraft(dialog);
    const answered = isFree && reply ? drawnMessage(frame, reply) : undefined;
    if (answered) quotes.resumeReply(answered);
    if (document.activeElement === document.body) conversation.focus();
  });

  function closeQuoted(): void {
    quotes.discard();
    conversation.focus();
  }

  /** Draws an unsent edit above the input, so that the user doesn't write a new message into it. */
  function unsentEdit(): TemplateResult | typeof nothing {
    const { dialog } = conversation;
    const [change] = dialog ? drafts.edits(dialog.id) : [];
    if (!dialog || !change) return nothing;
    const resume = () => {
      quotes.resume(change);
      conversation.focus(input.value.length);
    };
    const drop = () => {
      drafts.replaceEdit(dialog.id, change);
      draw();
    };
    return editLine(change, resume, drop);
  }

  return {
    quotes,
    sentTexts,
    send,
    isSending: () => conversation.dialog !== undefined && outbox.isSending(conversation.dialog.id),
    /** Called when the rights and settings of the user are known. */
    loadHeight: height.load,
    /** Called before the dialog is hidden. */
    leave() {
      const { dialog } = conversation;
      const { quoted } = quotes;
      if (dialog && quoted?.kind === "reply" && input.value) replyTargets.set(dialog.id, quoted);
      quotes.close();
      keepDraft();
    },
    /** Called when another dialog is opened. */
    start(dialog: OpenDialog) {
      sentTexts.start();
      input.classList.remove("ov-long-text");
      input.value = "";
      showDraft(dialog);
      resetUndo();
    },
    /** Called when the dialog has become visible. */
    show() {
      const { dialog, frame } = conversation;
      if (!dialog) return;
      outbox.markSeen(dialog.id);
      const answered = replyTargets.get(dialog.id);
      replyTargets.delete(dialog.id);
      const message = answered && input.value ? (drawnMessage(frame, answered.index) ?? answered.message) : undefined;
      const isDeleted = message?.element.closest("[data-deleted]");
      if (message && !isDeleted && !quotes.quoted) quotes.resumeReply(message);
    },
    draw(): TemplateResult {
      const { dialog } = conversation;
      const { quoted } = quotes;
      input.placeholder = input.inert ? text("input.enter") : text("input.placeholder");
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
          ${quoted ? quotedLine(quoted, closeQuoted) : unsentEdit()}
          <div class="ov-write">
            <div class="ov-write-tools">${dialog && actionButtons(inputButtons, "left", dialog)}</div>
            ${input}
            ${dialog && actionButtons(inputButtons, "right", dialog)}
            <button
              type="button"
              id="btnSendText"
              title=${text("send")}
              aria-label=${text("send")}
              @click=${send}
            >
              ${icon("paper-plane")}
            </button>
          </div>
        </div>`;
    },
  };
}

function quotedLine({ kind, author, text: quoted, picture }: Quoted, close: () => void): TemplateResult {
  const isReply = kind === "reply";
  return html`<div class="ov-writing-on" id=${isReply ? "replyBlockWrapper" : "editMessageWrapper"}>
    ${icon(isReply ? "reply" : "pencil")} ${picture ?? nothing}
    <span class="ov-item-text">
      <b class="ov-cut">${isReply ? author : text("message.edit")}</b>
      <span class="ov-cut">${quoted}</span>
    </span>
    ${toolButton({ icon: "times", label: text("cancel"), run: close })}
  </div>`;
}

function editLine({ text: written }: DraftEdit, resume: () => void, drop: () => void): TemplateResult {
  return html`<div class="ov-writing-on" id="waitingChange">
    ${icon("pencil")}
    <button type="button" class="ov-item-text" @click=${resume}>
      <b class="ov-cut">${text("unsent.change")}</b>
      <span class="ov-cut">${written}</span>
    </button>
    ${toolButton({ icon: "times", label: text("unsent.dropChange"), run: drop })}
  </div>`;
}
