import { html, type TemplateResult } from "lit";
import { keyed } from "lit/directives/keyed.js";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import { showInFolder } from "../../../modules/ovtools/files/showInFolder.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toCrlf } from "../../service/outbox/outgoingBody.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, loadingState, toolButton } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { LongList } from "../../ui/longList.ts";
import { personItem } from "../../ui/person.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import { nameOrNumber } from "../../ui/unknownName.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

type Broadcast = ServerMessages[typeof CMD.sc_broadcasts_list_history][number];

interface Recipient {
  UIN: number;
  name: string;
  broadcasts: Broadcast[];
}

const historyDays = 365;
const rowHeight = 44;

/** Broadcasts that the user has sent within a year, grouped by recipient. */
export function createView(root: RootScope): View<"HistoryBroadcast"> {
  const manager = new DownloadUploadManager(root, { name: "HistoryBroadcast" });
  manager.listen(root);
  const list = new LongList<Recipient>(rowHeight, row, ({ UIN }) => UIN);
  list.element.addEventListener("keydown", gridKeys);
  let container: HTMLElement | undefined;
  let chosen: Recipient | undefined;
  let isLoaded = false;

  function load(): void {
    const time = (days: number) =>
      ovService.formatDate(new Date(Date.now() - days * ovConst.oneDay), "dd.mm.yyyy.hh.nn.ss");
    root.SendCMDToServer([
      CMD.cs_get_broadcasts_history,
      ovConst.SessionID,
      // Ends a day in the future: the server reads these local times in its own time zone, which may be ahead.
      ...[2, time(historyDays), time(-1)],
      (broadcasts) => {
        const recipients = new Map<number, Recipient>();
        for (const broadcast of broadcasts) {
          for (const UIN of broadcast.Users) {
            const known = recipients.get(UIN) ?? {
              UIN,
              name: nameOrNumber(root.getDisplayName(UIN), UIN),
              broadcasts: [],
            };
            known.broadcasts.push(broadcast);
            recipients.set(UIN, known);
          }
        }
        const showRecipients = () => {
          isLoaded = true;
          const all = [...recipients.values()];
          chosen = recipients.get(chosen?.UIN ?? 0) ?? all[0];
          list.items = all;
          draw();
        };
        if (isLoaded) whenPointerIdle(showRecipients);
        else showRecipients();
      },
    ]);
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    const content = list.items.length
      ? html`<div class="ov-broadcast-recipients">${list.element}</div>
          ${keyed(
            chosen, // a new element for each recipient starts at the top
            html`<div class="ov-sent-broadcasts">${chosen?.broadcasts.map((broadcast) => card(broadcast, chosen as Recipient))}</div>`,
          )}`
      : emptyState("bullhorn", text("notFound"));
    drawFramePage(container, {
      title: text("broadcast.history"),
      close: () => root.leavePage(),
      wide: true,
      body: html`${manager.strip.element}<div class="ov-notices">${isLoaded ? content : loadingState()}</div>`,
    });
  }

  function row(recipient: Recipient): TemplateResult {
    return html`<button
      type="button"
      class="ov-item ov-person-row"
      aria-selected=${recipient === chosen}
      @click=${() => {
        chosen = recipient;
        list.draw();
        draw();
      }}
      @dblclick=${() => {
        root.$broadcast("showHideMenu", [false]);
        root.$broadcast("OpenPrivate", [recipient.UIN]);
      }}
    >
      ${personItem(recipient)}<span class="ov-item-time">${recipient.UIN}</span>
    </button>`;
  }

  function card({ Msg, dtCreatedUTC, dtExpiredUTC, Files }: Broadcast, { UIN, name }: Recipient): TemplateResult {
    const time = (utc: string) => ovService.formatDate(ovService.utcTime(utc), "dd MMM yyyy, hh:nn");
    return html`<section class="ov-card ov-notice-card">
      <header><time class="ov-item-time">${time(dtCreatedUTC)} - ${time(dtExpiredUTC)}</time></header>
      <div class="ov-notice-text">${unsafeHTML(drawText(toCrlf(Msg), { getDisplayName: root.getDisplayName }).text)}</div>
      ${Files.map(({ OriginalFileName, Size, Hash, UTCWriteTime }) => {
        const address = () => ovService.getFileDownloadUrl(Hash, OriginalFileName);
        const file = { uin: UIN, displayName: name, filePath: "", fileDT: UTCWriteTime, hash: Hash, size: Size };
        return html`<div class="ov-form-row">
          <button type="button" class="ov-link ov-cut" @click=${() => manager.openDownloadUrl(address(), file)}>
            ${icon("file-o")} ${ovService.readableFileName(OriginalFileName)}
          </button>
          <span class="ov-item-time">${ovService.formatFileSize(Size)}</span>
          ${toolButton({ icon: "download", label: text("download"), run: () => manager.downloadUrl(address(), file) })}
          ${toolButton({
            icon: "folder-open-o",
            label: text("files.showInFolder"),
            run: () => void showInFolder(Hash, UIN),
          })}
        </div>`;
      })}
    </section>`;
  }

  return {
    show(element) {
      container = element;
      draw();
      load();
    },
  };
}
