import { html, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isHistoryEnabled } from "../../service/ovDialogsList/historySetting.ts";
import type { MessageFrame } from "../../service/ovFramesList.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";
import { frameScroll } from "./frameScroll.ts";
import type { Conversation } from "./openDialog.ts";

interface MessagesArea {
  /** Holds the frames of the dialogs. */
  readonly output: HTMLElement;
  /** The dialog has come into view. */
  show(): void;
  /** Another dialog is open. */
  restart(): void;
  /** Follows the end again for somebody who asked for it, and who then writes on. */
  scrollDown(): void;
  /** Goes on to older messages when the first one is in view already. */
  wantOlder(): void;
  /** With what lies over them. */
  draw(over: Content): TemplateResult;
  /** Tells that older messages are on their way. */
  drawLoading(): TemplateResult;
}

/**
 * So many dialogs come back as they were left, or fewer where somebody went far back in them: together they show so many
 * messages. The others are loaded like one that is opened for the first time.
 */
const mostSeen = 50;
const fewestSeen = 10;
const mostDrawn = 4000;

/** The messages of the open dialog, and the way back to their end. */
export function messagesArea(conversation: Conversation): MessagesArea {
  const { root, renderer, draw } = conversation;
  const frames = renderer.framesList;
  const output = document.createElement("div");
  output.id = "chatTextOutputChatFrame";
  frames.initView(output);
  let isLoading = false;
  /** Dialogs whose history has come, though there may be nothing to see in it. */
  const answered = new Set<string>();
  /** Dialogs with a frame that was seen, the one longest ago first. */
  const seen = new Set<string>();

  const scroll = frameScroll(conversation, () => {
    const { dialog } = conversation;
    if (!dialog) return;
    isLoading = true;
    root.$broadcast("getHistoryMsgRange", [dialog.number, dialog.isConference ? "UID" : "UIN"]);
    draw();
  });

  /** What stands in a dialog without messages. */
  function emptyText(): string {
    if (isEmpty()) return text("conversation.empty");
    const { id = "", isConference } = conversation.dialog ?? {};
    const isAwaited = !answered.has(id) && isHistoryEnabled(isConference ? "UID" : "UIN");
    return isAwaited ? `${ovService.Lang(682)}...` : "";
  }

  /** Whether nobody has written yet. */
  function isEmpty(): boolean {
    const { dialog } = conversation;
    if (!dialog) return true;
    const { number, isConference } = dialog;
    const last = root.$broadcast("getFirstLastMsg", [number, false, isConference ? "UID" : "UIN"]) ?? 0;
    if (last <= 0 || !isConference) return last <= 0;
    // The first message of a conference may say no more than that there is one. It isn't seen, as who comes and goes isn't.
    return root.$broadcast("getConfHistoryMsg", [number, 1])?.MsgType === CMD.msgType.CONF_JUST_CREATED;
  }

  function scrollDown(): void {
    scroll.toEnd(true);
    conversation.focus();
  }

  /** Somebody may look into hundreds of dialogs before he starts the client anew, and all that is drawn slows down each key. */
  function keepFew(shown: string): void {
    seen.delete(shown);
    seen.add(shown);
    let drawn = 0;
    for (const [place, id] of [...seen].reverse().entries()) {
      drawn += frames.get(id, true)?.container.childElementCount ?? 0;
      if (place >= fewestSeen && (place >= mostSeen || drawn > mostDrawn)) letGo(id);
    }
  }

  function letGo(id: string): void {
    seen.delete(id);
    // What its reader has put away must not come back, and what can't come back stays.
    const isCleared = frames.get(id, true)?.element.hasAttribute("data-cleared");
    if (isCleared || (id.startsWith("UID") && !isHistoryEnabled("UID"))) return;
    answered.delete(id);
    root.$broadcast("forgetMessages", [id]);
    frames.remove(id);
  }

  root.$on("syncHistoryDone", (_event, [id]) => {
    answered.add(id);
    if (id !== conversation.dialog?.id) return;
    isLoading = false;
    draw();
  });

  root.$on("showNewest", (_event, [id]) => {
    if (conversation.isVisible && id === conversation.dialog?.id) scroll.toEnd();
    else renderer.scrollDown?.(id);
  });

  function bringBack(): void {
    scroll.wantOlder();
    conversation.focus();
  }

  /** In an empty frame stands the way back to what was said before. */
  function offerEarlier({ element }: MessageFrame): void {
    const label = text("conversation.earlier");
    render(html`<button type="button" class="ov-link ov-earlier" @click=${bringBack}>${label}</button>`, element);
  }

  const cleared = (id: string, all: boolean) => {
    // It is empty because its reader wanted it so.
    const frame = all ? frames.get(id, true) : undefined;
    if (!frame) return;
    frame.element.setAttribute("data-cleared", "");
    offerEarlier(frame);
  };
  root.$on("clearPrivateMessages", (_event, [uin, , all]) => cleared(`UIN-${uin}`, all));
  root.$on("clearConfMessages", (_event, [uid, , all]) => cleared(`UID-${uid}`, all && isHistoryEnabled("UID")));

  return {
    output,
    show() {
      const { dialog } = conversation;
      if (!dialog) return;
      const frame = frames.get(dialog.id);
      frame.show();
      // Nor does it come by itself where its reader wants no history. Without that there is no way back in a conference.
      if (!dialog.isConference && !isHistoryEnabled("UIN") && !isEmpty()) offerEarlier(frame);
      keepFew(dialog.id);
      if (renderer.needsRegroup(dialog.id)) renderer.regroupFrame(dialog.id);
      scroll.start(frame);
    },
    restart() {
      isLoading = false;
    },
    scrollDown,
    wantOlder: scroll.wantOlder,
    draw(over) {
      output.style.setProperty("--ov-no-messages", JSON.stringify(emptyText()));
      return html`<div class="ov-output">
        ${output}
        <button
          type="button"
          id="scrollDownButton"
          title=${ovService.Lang(711)}
          aria-label=${ovService.Lang(711)}
          ?hidden=${scroll.isFollowing || !conversation.dialog}
          @click=${scrollDown}
        >
          ${icon("angle-down")}
        </button>
        ${over}
      </div>`;
    },
    drawLoading: () => html`<span id="frameLoadHistory" ?hidden=${!isLoading}>
      ${icon("refresh fa-spin")} ${ovService.Lang(682)}...
    </span>`,
  };
}
