import { html, type TemplateResult } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { ntfType } from "../../../modules/cmd/enums.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { NoticeRow } from "../../service/localTables.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { icon } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { escapeMarkup } from "../../ui/markup.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import { templateNtf } from "./templateNtf.ts";

const signs: Readonly<Record<number, string>> = {
  [ntfType.LINUXMACWEB]: "bell-o",
  [ntfType.ANDROID_SETUP]: "bell-o",
  [ntfType.IOS_SETUP]: "bell-o",
  [ntfType.UTP]: "handshake-o",
};

/** Notices from the developers of the client. */
export function createView(root: RootScope): View<"Important"> {
  let container: HTMLElement | undefined;
  let notices: NoticeRow[] = [];
  let chosen: NoticeRow | undefined;

  async function load(): Promise<void> {
    // Some notices have no text in the user's language.
    notices = (await noticesOfUser(root)).filter(({ MsgTitleJSON }) => MsgTitleJSON[language()]);
    chosen ??= notices[0];
    draw();
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    drawFramePage(container, {
      title: html`${icon("star-o")} ${text("important")}`,
      close: () => root.leavePage(),
      wide: true,
      body: html`<div class="ov-notices">
        <div role="listbox" aria-label=${text("important")} @keydown=${rowKeys}>${notices.map(row)}</div>
        <article>${chosen ? unsafeHTML(bodyOf(chosen, root)) : ""}</article>
      </div>`,
    });
  }

  function row(notice: NoticeRow): TemplateResult {
    const isChosen = notice.id === chosen?.id;
    return html`<div
      class="ov-item"
      role="option"
      tabindex=${isChosen ? 0 : -1}
      aria-selected=${isChosen}
      @click=${() => {
        chosen = notice;
        draw();
      }}
    >
      ${icon(`${signs[notice.MsgType] ?? "newspaper-o"} fa-fw`)}<span class="ov-cut">${notice.MsgTitleJSON[language()]}</span>
    </div>`;
  }

  return {
    show(element) {
      container = element;
      void load();
    },
  };
}

/** Returns the user's stored notices. On first use, they are created and stored. */
async function noticesOfUser({ dbConnect }: RootScope): Promise<NoticeRow[]> {
  try {
    const { UIN } = ovConst.UserInfo;
    const stored = ((await dbConnect?.all("Notifications")) ?? []).filter(({ uin_owner }) => uin_owner === UIN);
    if (stored.length) return stored;
    const notices = templateNtf();
    await dbConnect?.put("Notifications", notices);
    return notices;
  } catch (failure) {
    console.warn(`The notices can't be kept: ${(failure as Error).message}`);
    return templateNtf();
  }
}

const language = () => (ovConst.Lang === "uk" ? "UA" : ovConst.Lang.toUpperCase());

function bodyOf({ MsgBodyJSON }: NoticeRow, { clientSysInfo }: RootScope): string {
  const { DisplayName, Nick, ServID } = ovConst.UserInfo;
  return (MsgBodyJSON[language()] ?? "")
    .replaceAll("<a ", '<a target="_blank" ')
    .replace("%firstnameordisplayname%", () => `<b>${escapeMarkup(DisplayName || Nick)}</b>`)
    .replace("%ver%", () => escapeMarkup(String(clientSysInfo?.Ver ?? "")))
    .replace("%servid%", () => escapeMarkup(String(ServID ?? "")));
}
