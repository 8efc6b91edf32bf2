import { html, nothing, type TemplateResult } from "lit";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import type { DraftEdit } from "../../service/outbox/drafts.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { drawnMessage } from "../../service/ovMessageRender/drawnMessages.ts";
import { actionButtons } from "../../ui/actionButtons.ts";
import { icon, toolButton } from "../../ui/elements.ts";
import { resizer } from "../../ui/resizer.ts";
import { text, words } from "../../ui/texts.ts";
import { inputHeight } from "./inputHeight.ts";
import type { Conversation } from "./openDialog.ts";
import { type Quoted, quoting } from "./quoting.ts";
import { SentTextHistory } from "./sentTextHistory.ts";
import { isolateUndoHistory } from "./undoHistory.ts";

interface Parts {
  outbox: Outbox;
  emojiList: OvEmojiList;
}

/** From so many letters on the text is shown in a font of the system. */
const longText = 5000;

/** Where messages are written: the input with what belongs to it, and what waits there to be sent. */
export function composer(conversation: Conversation, { outbox, emojiList }: Parts) {
  const { root, input, draw } = conversation;
  const { drafts } = outbox;
  const recalled = new SentTextHistory();
  const quotes = quoting(conversation, drafts);
  const height = inputHeight(root, draw);
  /** Which message is answered by what waits in the input of a dialog out of view. */
  const answers = new Map<string, Quoted>();
  // It comes before what is done with the text.
  const forgetChanges = isolateUndoHistory(input);

  function send(): void {
    const { dialog } = conversation;
    const { quoted } = quotes;
    const written = input.value.trim();
    if (!dialog) return;
    // It leaves the hands in the same moment in which it is on its way.
    drafts.replaceEdit(dialog.id, quoted?.change);
    if (written && !outbox.sendText(dialog.id, written, quoted ? { [quoted.kind]: quoted.index } : {})) {
      keepDraft();
      // A change waits above the input: what is written next is no part of it.
      if (quoted?.kind === "edit") quotes.close();
      // A text begins on a line of its own, as behind those that come back.
      conversation.focus(input.value.length);
      if (/[^\n]$/.test(input.value)) conversation.insert("\n");
      keepDraft();
      return;
    }
    if (written) {
      recalled.add(dialog.id, written);
      emojiList.trackEmojisInText(written);
      root.$broadcast("playSound", ["EnterBtn"]);
    }
    quotes.giveUp();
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
    // It stays so: the text may be undone and come back.
    if (input.value.length + (data?.length ?? 0) > longText) input.classList.add("ov-long-text");
  });
  inputButtons.addEventListener("change", draw);

  function showDraft({ id }: OpenDialog): void {
    const behind = input.value.length - input.selectionEnd;
    input.value = drafts.text(id);
    // Whoever is writing goes on where he was: what comes back stands above it.
    const caret = Math.max(input.value.length - behind, 0);
    input.setSelectionRange(caret, caret);
  }

  root.$on("draftChanged", (_event, [changed, { reply } = {}]) => {
    const { dialog, frame } = conversation;
    const { quoted } = quotes;
    if (dialog?.id !== changed) return;
    draw();
    if (quoted?.kind === "edit") {
      // The change that is being written has arrived after all.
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
    quotes.giveUp();
    conversation.focus();
  }

  /** A change that was not sent waits above the input: whoever writes a new message is not to write into it. */
  function waitingChange(): TemplateResult | typeof nothing {
    const { dialog } = conversation;
    const [change] = dialog ? drafts.edits(dialog.id) : [];
    if (!dialog || !change) return nothing;
    const goOn = () => {
      quotes.resume(change);
      conversation.focus(input.value.length);
    };
    const drop = () => {
      drafts.replaceEdit(dialog.id, change);
      draw();
    };
    return changeLine(change, goOn, drop);
  }

  return {
    quotes,
    recalled,
    send,
    keepDraft,
    isSending: () => conversation.dialog !== undefined && outbox.isSending(conversation.dialog.id),
    /** The user's rights, and with them his options, are known. */
    loadHeight: height.load,
    /** The dialog is about to leave the view. */
    leave() {
      const { dialog } = conversation;
      const { quoted } = quotes;
      if (dialog && quoted?.kind === "reply" && input.value) answers.set(dialog.id, quoted);
      quotes.close();
      keepDraft();
    },
    /** Another dialog is open. */
    start(dialog: OpenDialog) {
      recalled.start();
      forgetChanges();
      input.classList.remove("ov-long-text");
      input.value = "";
      showDraft(dialog);
    },
    /** The dialog is in view. */
    show() {
      const { dialog, frame } = conversation;
      if (!dialog) return;
      outbox.markSeen(dialog.id);
      const answered = answers.get(dialog.id);
      answers.delete(dialog.id);
      const message = answered && input.value ? (drawnMessage(frame, answered.index) ?? answered.message) : undefined;
      const isDeleted = message?.element.closest("[data-deleted]");
      if (message && !isDeleted && !quotes.quoted) quotes.resumeReply(message);
    },
    draw(): TemplateResult {
      const { dialog } = conversation;
      const { quoted } = quotes;
      input.placeholder = input.inert ? text("input.enter") : ovService.Lang(27);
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
          ${quoted ? quotedLine(quoted, closeQuoted) : waitingChange()}
          <div class="ov-write">
            <div class="ov-write-tools">${dialog && actionButtons(inputButtons, "left", dialog)}</div>
            ${input}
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
  return html`<div class="ov-writing-on" id=${isReply ? "replyBlockWrapper" : "editMessageWrapper"}>
    ${icon(isReply ? "reply" : "pencil")} ${picture ?? nothing}
    <span class="ov-item-text">
      <b class="ov-cut">${isReply ? author : ovService.Lang(761)}</b>
      <span class="ov-cut">${text}</span>
    </span>
    ${toolButton({ icon: "times", label: words.cancel, run: close })}
  </div>`;
}

function changeLine({ text: written }: DraftEdit, goOn: () => void, drop: () => void): TemplateResult {
  return html`<div class="ov-writing-on" id="waitingChange">
    ${icon("pencil")}
    <button type="button" class="ov-item-text" @click=${goOn}>
      <b class="ov-cut">${text("unsent.change")}</b>
      <span class="ov-cut">${written}</span>
    </button>
    ${toolButton({ icon: "times", label: text("unsent.dropChange"), run: drop })}
  </div>`;
}
