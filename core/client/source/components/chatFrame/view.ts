import { html, nothing, render, type TemplateResult } from "lit";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { conferencePicture, personPicture } from "../../ui/person.ts";
import { type Content, icon, toolButton } from "../../ui/pieces.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import type { OpenDialog } from "./openDialog.ts";
import type { Quoted } from "./quoting.ts";

/** Everything that the conversation shows beside its messages. It is drawn anew from this after each change. */
export interface PaneState {
  dialog: OpenDialog | undefined;
  /** Presence of the partner. */
  presence: number;
  isFollowing: boolean;
  isLoadingHistory: boolean;
  /** Who is typing. */
  typist: string;
  /** The message that is answered or changed. */
  quoted: Quoted | undefined;
  isLeftHidden: boolean;
  unreadDialogs: number;
  inputHeight: number;
}

export interface PaneActions {
  toggleLeft(): void;
  toggleTool(): void;
  openMenu(event: Event): void;
  scrollDown(): void;
  closeQuoted(): void;
  send(): void;
  resizeInput(height: number): void;
  keepInputHeight(): void;
}

interface Parts {
  /** Holds the frames of the dialogs. */
  output: HTMLElement;
  input: HTMLElement;
}

export function drawPane(host: HTMLElement, parts: Parts, state: PaneState, actions: PaneActions): void {
  const { dialog, quoted } = state;
  render(
    html`<div class="ov-conversation">
      ${dialog ? head(dialog, state, actions) : nothing}
      <div class="ov-output">
        ${parts.output}
        <button
          type="button"
          id="scrollDownButton"
          title=${ovService.Lang(711)}
          aria-label=${ovService.Lang(711)}
          ?hidden=${state.isFollowing || !dialog}
          @click=${actions.scrollDown}
        >
          ${icon("angle-down")}
        </button>
      </div>
      <div id="inputWrapper" ?hidden=${!dialog}><div>
        <div class="ov-status-row">
          <span id="framePrivateTypingTextNotify" class="ov-cut" aria-live="polite">
            ${state.typist ? html`${icon("pencil")} ${state.typist} ${ovService.Lang(49)}` : nothing}
          </span>
          <span id="frameLoadHistory" ?hidden=${!state.isLoadingHistory}>
            ${icon("refresh fa-spin")} ${ovService.Lang(682)}...
          </span>
        </div>
        ${resizer({
          id: "inputResizerChatFrame",
          axis: "y",
          label: text("conversation.resizeInput"),
          behind: true,
          sized: () => document.getElementById("inputBox"),
          resize: actions.resizeInput,
          done: actions.keepInputHeight,
        })}
        <div id="inputBox" style="min-height: ${state.inputHeight}px">
          ${quoted ? quotedLine(quoted, actions) : nothing}
          <div class="ov-write">
            ${parts.input}
            <button
              type="button"
              id="btnSendText"
              title=${ovService.Lang(19)}
              aria-label=${ovService.Lang(19)}
              @click=${actions.send}
            >
              ${icon("paper-plane")}
            </button>
          </div>
        </div>
      </div></div>
    </div>`,
    host,
  );
}

function head(dialog: OpenDialog, state: PaneState, actions: PaneActions): TemplateResult {
  const { isLeftHidden } = state;
  const menu = `${ovService.Lang(isLeftHidden ? 699 : 698)} ${ovService.Lang(706).toLowerCase()}`;
  return html`<header class="ov-panel-head">
    ${toolButton({
      id: "hideMainMenu",
      icon: isLeftHidden ? "chevron-right" : "chevron-left",
      label: menu,
      run: actions.toggleLeft,
      badge: isLeftHidden ? state.unreadDialogs : 0,
    })}
    <button type="button" id="displayNameChatFrame" title=${tooltip(dialog)} @click=${actions.toggleTool}>
      ${picture(dialog, state.presence)}
      <span class="ov-item-text">
        <b class="ov-cut" title=${dialog.title}>${dialog.title}</b>
        ${line(dialog, state.presence)}
      </span>
    </button>
    ${toolButton({ id: "btnTopContextMenu", icon: "ellipsis-v", label: text("message.menu"), run: actions.openMenu })}
  </header>`;
}

function tooltip({ isConference, number }: OpenDialog): string {
  return isConference ? `UID: ${number}` : `UIN: ${number}`;
}

function picture({ isConference, number, title }: OpenDialog, presence: number): TemplateResult {
  return isConference ? conferencePicture(number) : personPicture(number, title, presence);
}

/** What a conference is about, or whether the partner is there. */
function line({ isConference, topic }: OpenDialog, presence: number): Content {
  const shown = isConference ? topic : ovService.getMyStatusTxt(presence);
  return shown ? html`<span class="ov-item-line ov-cut" title=${shown}>${shown}</span>` : nothing;
}

function quotedLine({ kind, author, text, picture }: Quoted, actions: PaneActions): TemplateResult {
  const isReply = kind === "reply";
  return html`<div id=${isReply ? "replyBlockWrapper" : "editMessageWrapper"}>
    ${icon(isReply ? "reply" : "pencil")} ${picture ?? nothing}
    <span class="ov-item-text">
      <b class="ov-cut">${isReply ? author : ovService.Lang(761)}</b>
      <span class="ov-cut">${text}</span>
    </span>
    ${toolButton({ icon: "times", label: ovService.Lang(33), run: actions.closeQuoted })}
  </div>`;
}
