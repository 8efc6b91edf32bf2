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
import { LongList } from "../../ui/longList.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { words } from "../../ui/texts.ts";

/** In pixels, as the style sheet has it. */
const fileRowHeight = 40;

type Broadcast = ServerMessages[typeof CMD.sc_broadcast][number];

/** What the user has done with a broadcast that he has seen. */
interface Answer {
  ReplyText: string;
  read?: boolean;
}

const kinds = { regular: 0, needRead: 1, needAnswer: 2 } as const;
const signs: Readonly<Record<number, string>> = { 0: "eye", 1: "check-square-o", 2: "comments-o" };
/** A disk that takes longer must not keep a broadcast from its reader. */
const longestRead = 3000;
/** Thousands may come at once, and to show them anew takes longer with each. */
const pause = 100;

/**
 * Broadcasts from others. The window stays until each was seen, and read or answered where its sender wants that; the host
 * keeps the program open and in front meanwhile.
 */
export function createWindow(root: RootScope): WindowView<"Broadcast"> {
  const broadcasts = new Map<number, Broadcast>();
  const answers = new Map<number, Answer>();
  /** The session that has brought each. */
  const sessions = new Map<number, string>();
  /** The server brings a broadcast until it has the answer, and what was typed comes back with it. */
  const typed = new PersistedRecord<Record<string, string>>(root, "BroadcastReplies");
  const manager = new DownloadUploadManager(root, { name: "Broadcast", changed: draw });
  const fileList = new LongList(fileRowHeight, fileRow, (file) => file);
  manager.listen(root);
  let current: Broadcast | undefined;
  let box: PageWindow | undefined;
  let isOpening = false;
  /** The main window as it was before the first of them brought it forward. */
  let windowState: typeof ovConst.mainWindowSate | undefined;

  function receive(news: readonly Broadcast[]): void {
    if (!news.length) return;
    windowState ??= { ...ovConst.mainWindowSate };
    for (const broadcast of news) {
      broadcasts.set(broadcast.ID, broadcast);
      sessions.set(broadcast.ID, ovConst.SessionID);
    }
    root.$broadcast("playSound", ["Broadcast"]);
    void within(longestRead, typed.load()).then(open);
  }

  async function open(): Promise<void> {
    if (isOpening) return;
    isOpening = true;
    await new Promise((later) => setTimeout(later, pause));
    isOpening = false;
    const [first] = broadcasts.values();
    if (!first) return;
    const width = Math.min(innerWidth - 40, 900);
    // Esc puts away what only informs.
    const leaveNews = () => [...broadcasts.values()].every(({ msg_type }) => msg_type === kinds.regular) && leave();
    box ??= new PageWindow({ id: "BroadcastWindow", width, leave: leaveNews, isUnasked: true });
    select(current ?? first);
  }

  function select(broadcast: Broadcast): void {
    current = broadcast;
    const { ID } = broadcast;
    if (!answers.has(ID)) answers.set(ID, { ReplyText: replyTo(ID) });
    draw();
  }

  /** Those that were not looked at again yet are only on the disk. */
  function replyTo(ID: number): string {
    return answers.get(ID)?.ReplyText ?? typed.value?.[ID] ?? "";
  }

  function isDone({ ID, msg_type }: Broadcast): boolean {
    const answer = answers.get(ID);
    // What a new session doesn't bring again was answered on another device.
    if (ovConst.SessionID && sessions.get(ID) !== ovConst.SessionID) return true;
    if (msg_type === kinds.needRead) return answer?.read === true;
    if (msg_type === kinds.needAnswer) return Boolean(answer?.ReplyText.trim());
    return answer !== undefined;
  }

  function leave(): void {
    const open = [...broadcasts.values()].find((broadcast) => !isDone(broadcast));
    if (open) {
      select(open);
      // The question gives the keyboard back to where it was.
      document.querySelector<HTMLElement>("#BroadcastWindow :is(textarea, #broadcastRead input)")?.focus();
      root.$broadcast("ErrorMsg", [-1, ovService.Lang(612)]);
      return;
    }
    // Nobody would hear of it: the server brings them again with the next login.
    if (!ovConst.LoggedIn) {
      root.$broadcast("shortErrorMsg", [ovService.Lang(517)]);
      return;
    }
    const { SessionID } = ovConst;
    // The others were answered on another device, or are about to come again.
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
      title: `${ovService.Lang(611)}${DisplayName} [${timeOf(shown)}]`,
      card: `${ovService.Lang(611)}${newest.DisplayName}${others ? ` +${others}` : ""}`,
      body: html`${manager.strip.element}
        <div class="ov-broadcast">
          ${broadcasts.size > 1 ? list(shown) : nothing}
          ${keyed(
            ID, // each is read from its beginning
            html`<div class="ov-broadcast-text">
              ${unsafeHTML(drawText(shown.msg, { getDisplayName: root.getDisplayName }).text)} ${files(shown)}
            </div>`,
          )}
        </div>
        ${
          msg_type === kinds.needAnswer
            ? html`<textarea
                rows="3"
                placeholder=${ovService.Lang(621)}
                aria-label=${ovService.Lang(621)}
                .value=${live(answer.ReplyText)}
                @input=${({ target }: Event) => {
                  answer.ReplyText = (target as HTMLTextAreaElement).value;
                  typed.keep(Object.fromEntries([...broadcasts.keys()].map((ID) => [ID, replyTo(ID)])));
                }}
              ></textarea>`
            : nothing
        }`,
      buttons: html`${
        msg_type === kinds.needRead
          ? checkbox("broadcastRead", ovService.Lang(607), answer.read === true, (checked) => {
              answer.read = checked;
            })
          : nothing
      }<span class="ov-space"></span>
        <vaadin-button id="closeBroadcast" theme="primary" @click=${leave}>${words.close}</vaadin-button>`,
    });
  }

  function list(shown: Broadcast): TemplateResult {
    return html`<div class="ov-broadcast-list" role="listbox" aria-label=${ovService.Lang(632)} @keydown=${rowKeys}>
      ${[...broadcasts.values()].map(
        (broadcast) => html`<div
          class="ov-item"
          role="option"
          tabindex=${broadcast === shown ? 0 : -1}
          aria-selected=${broadcast === shown}
          @click=${() => select(broadcast)}
        >
          ${itemContent({
            picture: icon(`${isDone(broadcast) ? "check" : (signs[broadcast.msg_type] ?? "eye")} fa-fw`),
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
    return html`<h4>${ovService.Lang(622)} [${files_list.length}]</h4>
      ${fileList.element}`;
  }

  function fileRow({ OriginalFileName, Size, Hash, UTCWriteTime }: Broadcast["files_list"][number]): TemplateResult {
    const open = () => {
      const { uinOwner, DisplayName } = current as Broadcast;
      manager.openDownloadUrl(ovService.getFileDownloadUrl(Hash, OriginalFileName), {
        ...{ uin: uinOwner, displayName: DisplayName, filePath: "", fileDT: UTCWriteTime, hash: Hash, size: Size },
      });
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
      // He has read them on another device.
      closeReceiveBroadcast() {
        if (windowState) tellHost(CMD.ce_set_window_state, windowState);
        close();
      },
    },
  };
}

const timeOf = ({ dtCreatedUTC }: Broadcast) =>
  ovService.formatDate(ovService.utcTime(dtCreatedUTC), "hh:nn dd.mm.yyyy");
