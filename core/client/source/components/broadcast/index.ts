import "@vaadin/button";
import { html, nothing, type TemplateResult } from "lit";
import { keyed } from "lit/directives/keyed.js";
import { live } from "lit/directives/live.js";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import { tellHost, within } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import type { WindowView } from "../../service/views.ts";
import { icon, itemContent } from "../../ui/elements.ts";
import { checkbox } from "../../ui/fields.ts";
import { isTypingRedirectAllowed, onConversationInputChange } from "../../ui/keyboardFocus.ts";
import { LongList } from "../../ui/longList.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import { isUserActive } from "../../ui/userActivity.ts";

/** In pixels, as in the style sheet. */
const fileRowHeight = 40;

type Broadcast = ServerMessages[typeof CMD.sc_broadcast][number];

/** What the user has done with a broadcast that they have seen. */
interface Answer {
  ReplyText: string;
  read?: boolean;
}

const kinds = { regular: 0, needRead: 1, needAnswer: 2 } as const;
const kindIcons: Readonly<Record<number, string>> = { 0: "eye", 1: "check-square-o", 2: "comments-o" };
/** Shows the broadcasts without stored replies if the disk takes longer. */
const readTimeoutMs = 3000;
/** Throttles opening: thousands of broadcasts may arrive at once, and each redraw takes longer than the last. */
const openDelayMs = 100;

/**
 * Shows received broadcasts. The window stays open until each was seen, and confirmed or answered if the sender asks
 * for it. While it is open, the host keeps the program open and in front.
 */
export function createWindow(root: RootScope): WindowView<"Broadcast"> {
  const broadcasts = new Map<number, Broadcast>();
  const answers = new Map<number, Answer>();
  /** The session in which the server sent each broadcast. */
  const sessions = new Map<number, string>();
  /**
   * Replies that were typed but not sent. The server sends a broadcast again until it is answered, and the reply is
   * restored with it.
   */
  const typedReplies = new PersistedRecord<Record<string, string>>(root, "BroadcastReplies");
  const manager = new DownloadUploadManager(root, { name: "Broadcast", changed: draw });
  const fileList = new LongList(fileRowHeight, fileRow, (file) => file);
  manager.listen(root);
  onConversationInputChange(draw);
  let current: Broadcast | undefined;
  let box: PageWindow | undefined;
  let isOpening = false;
  /** The state of the main window before a broadcast brought it to the front. */
  let windowState: typeof ovConst.mainWindowSate | undefined;

  function receive(received: readonly Broadcast[]): void {
    if (!received.length) return;
    windowState ??= { ...ovConst.mainWindowSate };
    // If the window is open, the host is told again: a reconnect makes it forget.
    if (box?.isOpen) keepInFront();
    else tellHost(CMD.ce_show_on_top);
    for (const broadcast of received) {
      broadcasts.set(broadcast.ID, broadcast);
      sessions.set(broadcast.ID, ovConst.SessionID);
    }
    root.$broadcast("playSound", ["Broadcast"]);
    void within(readTimeoutMs, typedReplies.load()).then(open);
  }

  async function open(): Promise<void> {
    if (isOpening) return;
    isOpening = true;
    await new Promise((resolve) => setTimeout(resolve, openDelayMs));
    isOpening = false;
    const [first] = broadcasts.values();
    if (!first) return;
    const width = Math.min(innerWidth - 40, 900);
    // Esc closes the window only if no broadcast needs a confirmation or an answer.
    const leaveIfOptional = () =>
      [...broadcasts.values()].every(({ msg_type }) => msg_type === kinds.regular) && leave();
    const options = { id: "BroadcastWindow", width, opened: keepInFront, leave: leaveIfOptional, isUnasked: true };
    box ??= new PageWindow(options);
    select(current ?? first);
  }

  function select(broadcast: Broadcast): void {
    current = broadcast;
    const { ID } = broadcast;
    if (!answers.has(ID)) answers.set(ID, { ReplyText: replyTo(ID) });
    draw();
  }

  /** Replies to broadcasts that weren't selected since the start are only in the stored record. */
  function replyTo(ID: number): string {
    return answers.get(ID)?.ReplyText ?? typedReplies.value?.[ID] ?? "";
  }

  function isDone({ ID, msg_type }: Broadcast): boolean {
    const answer = answers.get(ID);
    // Each session brings the unanswered broadcasts again. The others were answered on another device.
    if (ovConst.SessionID && sessions.get(ID) !== ovConst.SessionID) return true;
    if (msg_type === kinds.needRead) return answer?.read === true;
    if (msg_type === kinds.needAnswer) return Boolean(answer?.ReplyText.trim());
    return answer !== undefined;
  }

  function leave(): void {
    const open = [...broadcasts.values()].find((broadcast) => !isDone(broadcast));
    if (open) {
      select(open);
      // Focus the field first: the error message returns the focus to it when closed.
      document.querySelector<HTMLElement>("#BroadcastWindow :is(textarea, #broadcastRead input)")?.focus();
      root.$broadcast("ErrorMsg", [-1, text("broadcast.unanswered")]);
      return;
    }
    // Without a connection the answers would be lost, and the server would send the broadcasts again at the next login.
    if (!ovConst.LoggedIn) {
      root.$broadcast("shortErrorMsg", [text("connection.none")]);
      return;
    }
    const { SessionID } = ovConst;
    // Those of an earlier session were answered on another device, or will be sent again.
    const read = [...broadcasts.values()].filter(({ ID }) => sessions.get(ID) === SessionID);
    if (read.length) {
      const replies = Object.fromEntries(read.map(({ ID }) => [ID, answers.get(ID)]));
      root.SendCMDToServer([CMD.cs_broadcast_just_readed, SessionID, JSON.stringify(replies)]);
      const receipts = read.filter(({ read_notify }) => read_notify);
      const senders = Object.fromEntries(receipts.map(({ ID, uinOwner }) => [ID, { UIN: uinOwner }]));
      root.SendCMDToServer([CMD.cs_broadcast_readed_notify, SessionID, JSON.stringify(senders)]);
    }
    close();
  }

  function close(): void {
    box?.close();
    box = undefined;
    current = undefined;
    windowState = undefined;
    broadcasts.clear();
    answers.clear();
    sessions.clear();
    tellHost(CMD.ce_disable_always_on_top);
  }

  function draw(): void {
    if (!box || !current) return;
    const shown = current;
    const { DisplayName, msg_type, ID } = shown;
    const answer = answers.get(ID) as Answer;
    const newest = [...broadcasts.values()].at(-1) ?? shown;
    const others = broadcasts.size - 1;
    box.draw({
      title: `${text("broadcast.from")}${DisplayName} [${timeOf(shown)}]`,
      card: `${text("broadcast.from")}${newest.DisplayName}${others ? ` +${others}` : ""}`,
      body: html`${manager.strip.element}
        <div class="ov-broadcast">
          ${broadcasts.size > 1 ? list(shown) : nothing}
          ${keyed(
            ID, // a new element, so that each text starts at its top
            html`<div class="ov-broadcast-text">
              ${unsafeHTML(drawText(shown.msg, { getDisplayName: root.getDisplayName }).text)} ${files(shown)}
            </div>`,
          )}
        </div>
        ${
          msg_type === kinds.needAnswer
            ? html`<textarea
                rows="3"
                placeholder=${isTypingRedirectAllowed() ? text("broadcast.replyPlaceholder") : text("input.enter")}
                aria-label=${text("broadcast.replyPlaceholder")}
                .value=${live(answer.ReplyText)}
                @input=${({ target }: Event) => {
                  answer.ReplyText = (target as HTMLTextAreaElement).value;
                  typedReplies.keep(Object.fromEntries([...broadcasts.keys()].map((ID) => [ID, replyTo(ID)])));
                }}
              ></textarea>`
            : nothing
        }`,
      buttons: html`${
        msg_type === kinds.needRead
          ? checkbox("broadcastRead", text("broadcast.read"), answer.read === true, (checked) => {
              answer.read = checked;
            })
          : nothing
      }<span class="ov-space"></span>
        <vaadin-button id="closeBroadcast" theme="primary" @click=${leave}>${text("close")}</vaadin-button>`,
    });
  }

  function list(shown: Broadcast): TemplateResult {
    return html`<div class="ov-broadcast-list" role="listbox" aria-label=${text("broadcast.title")} @keydown=${rowKeys}>
      ${[...broadcasts.values()].map(
        (broadcast) => html`<div
          class="ov-item"
          role="option"
          tabindex=${broadcast === shown ? 0 : -1}
          aria-selected=${broadcast === shown}
          @click=${() => select(broadcast)}
        >
          ${itemContent({
            picture: icon(`${isDone(broadcast) ? "check" : (kindIcons[broadcast.msg_type] ?? "eye")} fa-fw`),
            title: broadcast.DisplayName,
            line: timeOf(broadcast),
          })}
        </div>`,
      )}
    </div>`;
  }

  function files({ files_list }: Broadcast): TemplateResult | typeof nothing {
    if (!files_list.length) return nothing;
    fileList.items = files_list;
    return html`<h4>${text("files.title")} [${files_list.length}]</h4>
      ${fileList.element}`;
  }

  function fileRow({ OriginalFileName, Size, Hash, UTCWriteTime }: Broadcast["files_list"][number]): TemplateResult {
    const open = () => {
      const { uinOwner: uin, DisplayName: displayName } = current as Broadcast;
      const file = { uin, displayName, filePath: "", fileDT: UTCWriteTime, hash: Hash, size: Size };
      manager.openDownloadUrl(ovService.getFileDownloadUrl(Hash, OriginalFileName), file);
    };
    return html`<button type="button" class="ov-item ov-person-row" ?disabled=${!Hash} @click=${open}>
      ${icon("file-o")}<b class="ov-cut">${ovService.readableFileName(OriginalFileName)}</b>
      <span class="ov-item-time">${ovService.formatFileSize(Size)}</span>
    </button>`;
  }

  return {
    show: open,
    events: {
      onReceiveBroadcast: receive,
      // The user has read them on another device.
      closeReceiveBroadcast() {
        const stateBefore = windowState;
        // First, because the host doesn't hide a program that it keeps in front.
        close();
        if (stateBefore && !isUserActive()) tellHost(CMD.ce_set_window_state, stateBefore);
      },
    },
  };
}

const keepInFront = () => tellHost(CMD.ce_show_on_top, true, true);

const timeOf = ({ dtCreatedUTC }: Broadcast) =>
  ovService.formatDate(ovService.utcTime(dtCreatedUTC), "hh:nn dd.mm.yyyy");
