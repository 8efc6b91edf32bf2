import { html, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { isHistoryEnabled } from "../../service/ovDialogsList/historySetting.ts";
import type { MessageFrame } from "../../service/ovFramesList.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";
import { frameScroll } from "./frameScroll.ts";
import type { Conversation } from "./openDialog.ts";

interface MessagesArea {
  /** Contains the frames of the dialogs. */
  readonly output: HTMLElement;
  /** Called when the dialog has become visible. */
  show(): void;
  /** Called when another dialog is opened. */
  restart(): void;
  /** Scrolls to the end, follows new messages again, and focuses the input. */
  scrollDown(): void;
  /** Loads older messages if the first one is in view. */
  requestOlder(): void;
  /** Scrolls by almost a whole view: up (-1) or down (1). */
  turnPage(direction: -1 | 1): void;
  /** `over` is drawn on top of the messages. */
  draw(over: Content): TemplateResult;
  /** Draws the indicator that older messages are being loaded. */
  drawLoading(): TemplateResult;
}

/**
 * Limits of the frame cache, which lets a dialog reopen as the user left it: the number of dialogs, which goes down to
 * the minimum while they have too many messages together. Other dialogs are loaded as if opened for the first time.
 */
const maxCachedDialogs = 50;
const minCachedDialogs = 10;
const maxCachedMessages = 4000;

/** The messages of the open dialog, and the button that scrolls to their end. */
export function messagesArea(conversation: Conversation): MessagesArea {
  const { root, renderer, draw } = conversation;
  const frames = renderer.framesList;
  const output = document.createElement("div");
  output.id = "chatTextOutputChatFrame";
  frames.initView(output);
  // Lays out all messages before the user selects or copies a range: the browser leaves out folded ones.
  output.addEventListener("mousedown", ({ shiftKey }) => shiftKey && conversation.frame?.layOut(), { capture: true });
  const onCopy = () => {
    // A selection that contains folded messages may end in the last one before them, as after Ctrl+A.
    const last = conversation.frame?.container.querySelector("[data-fold]")?.previousElementSibling;
    const selection = getSelection();
    if (last && selection?.rangeCount && selection.getRangeAt(0).intersectsNode(last)) conversation.frame?.layOut();
  };
  document.addEventListener("copy", onCopy, { capture: true });
  let isLoading = false;
  /** Dialogs whose history has been loaded, even if it contained nothing to show. */
  const loadedDialogs = new Set<string>();
  /** Dialogs with a cached frame, the least recently shown first. */
  const cachedDialogs = new Set<string>();

  const scroll = frameScroll(conversation, () => {
    const { dialog } = conversation;
    if (!dialog) return;
    isLoading = true;
    root.$broadcast("getHistoryMsgRange", [dialog.number, dialog.isConference ? "UID" : "UIN"]);
    draw();
  });

  /** Returns the text for a dialog without messages. */
  function emptyText(): string {
    if (isEmpty()) return text("conversation.empty");
    const { id = "", isConference } = conversation.dialog ?? {};
    const isPending = !loadedDialogs.has(id) && isHistoryEnabled(isConference ? "UID" : "UIN");
    return isPending ? `${text("conversation.loading")}...` : "";
  }

  /** Whether the dialog has no messages at all. */
  function isEmpty(): boolean {
    const { dialog } = conversation;
    if (!dialog) return true;
    const { number, isConference } = dialog;
    const last = root.$broadcast("getFirstLastMsg", [number, false, isConference ? "UID" : "UIN"]) ?? 0;
    if (last <= 0 || !isConference) return last <= 0;
    // The first message of a conference may only record its creation. Like those about joining and leaving, it isn't
    // shown.
    return root.$broadcast("getConfHistoryMsg", [number, 1])?.MsgType === CMD.msgType.CONF_JUST_CREATED;
  }

  function scrollDown(): void {
    scroll.toEnd(true);
    conversation.focus();
  }

  /**
   * Removes the frames that were shown least recently. Users may open hundreds of dialogs in one run, and every drawn
   * message slows down typing.
   */
  function trimCache(shown: string): void {
    cachedDialogs.delete(shown);
    cachedDialogs.add(shown);
    let drawn = 0;
    for (const [index, id] of [...cachedDialogs].reverse().entries()) {
      drawn += frames.get(id, true)?.container.childElementCount ?? 0;
      if (index >= minCachedDialogs && (index >= maxCachedDialogs || drawn > maxCachedMessages)) removeFrame(id);
    }
  }

  function removeFrame(id: string): void {
    cachedDialogs.delete(id);
    // Stays if the user has cleared it, since its messages would return, or if its history can't be loaded again.
    const isCleared = frames.get(id, true)?.element.hasAttribute("data-cleared");
    if (isCleared || (id.startsWith("UID") && !isHistoryEnabled("UID"))) return;
    loadedDialogs.delete(id);
    root.$broadcast("forgetMessages", [id]);
    frames.remove(id);
  }

  root.$on("syncHistoryDone", (_event, [id]) => {
    loadedDialogs.add(id);
    if (id !== conversation.dialog?.id) return;
    isLoading = false;
    draw();
  });

  root.$on("showNewest", (_event, [id]) => {
    if (id === conversation.dialog?.id) scroll.toEnd();
    // While a page covers the conversation, the dialog is scrolled when it is shown again.
    if (!conversation.isVisible || id !== conversation.dialog?.id) renderer.scrollDown?.(id);
  });

  function loadEarlier(): void {
    scroll.requestOlder();
    conversation.focus();
  }

  /** Shows a button in an empty frame that loads earlier messages. */
  function offerEarlier({ element }: MessageFrame): void {
    const label = text("conversation.earlier");
    render(html`<button type="button" class="ov-link ov-earlier" @click=${loadEarlier}>${label}</button>`, element);
  }

  const onCleared = (id: string, all: boolean) => {
    // The user has cleared all messages.
    const frame = all ? frames.get(id, true) : undefined;
    if (!frame) return;
    frame.element.setAttribute("data-cleared", "");
    offerEarlier(frame);
  };
  root.$on("clearPrivateMessages", (_event, [uin, , all]) => onCleared(`UIN-${uin}`, all));
  root.$on("clearConfMessages", (_event, [uid, , all]) => onCleared(`UID-${uid}`, all && isHistoryEnabled("UID")));

  return {
    output,
    show() {
      const { dialog } = conversation;
      if (!dialog) return;
      const frame = frames.get(dialog.id);
      frame.show();
      // If the user has turned off the history, it is only loaded with this button. In a conference it can't be loaded
      // at all then.
      if (!dialog.isConference && !isHistoryEnabled("UIN") && !isEmpty()) offerEarlier(frame);
      trimCache(dialog.id);
      if (renderer.needsRegroup(dialog.id)) renderer.regroupFrame(dialog.id);
      scroll.start(frame);
    },
    restart() {
      isLoading = false;
    },
    scrollDown,
    requestOlder: scroll.requestOlder,
    turnPage: scroll.turnPage,
    draw(over) {
      output.style.setProperty("--ov-no-messages", JSON.stringify(emptyText()));
      return html`<div class="ov-output">
        ${output}
        <button
          type="button"
          id="scrollDownButton"
          title=${text("conversation.toEnd")}
          aria-label=${text("conversation.toEnd")}
          ?hidden=${scroll.isFollowing || !conversation.dialog}
          @click=${scrollDown}
          @wheel=${({ deltaY }: WheelEvent) => conversation.frame?.element.scrollBy(0, deltaY)}
        >
          ${icon("angle-down")}
        </button>
        ${over}
      </div>`;
    },
    drawLoading: () => html`<span id="frameLoadHistory" ?hidden=${!isLoading}>
      ${icon("refresh fa-spin")} ${text("conversation.loading")}...
    </span>`,
  };
}
