/**
 * Notices that the client itself creates: users who come online, messages of the server's technicians, transferred
 * files.
 */

import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type Markup, markup } from "../../ui/markup.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { removeNode } from "./grouping.ts";
import { type DrawnNotice, noticeText } from "./notices.ts";
import type { Notice } from "./records.ts";

const maxFiles = 10;

export function drawLocalNotice(notice: Notice): DrawnNotice {
  const { SHOW_RECEIVED_FILES, SHOW_UPLOADED_FILES } = CMD.msgType;
  if (notice.MsgType === SHOW_RECEIVED_FILES) return fileList(notice, "files.received");
  if (notice.MsgType === SHOW_UPLOADED_FILES) return fileList(notice, "files.sent");
  const html = noticeText(String(notice.Text ?? notice.Msg ?? ""));
  return { html, notification: { text: html }, ...(notice.inOnline && { icon: "fa-circle ov-online" }) };
}

function fileList({ FilesList = [], Count = 0, Size = 0, Path = "" }: Notice, title: TextKey): DrawnNotice {
  const [folder = ""] = typeof Path === "string" ? Path.split(",", 1) : Path;
  const head = text(title, Count, ovService.formatFileSize(Size));
  const files = FilesList.slice(0, maxFiles).map(({ filePath, fileName, size }): Markup => {
    return markup`<br><span class="brown">${ovService.readableFileName(filePath || fileName || "")}</span> (${ovService.formatFileSize(size)})`;
  });
  const more = FilesList.length - maxFiles;
  const link = markup`<span class="finger bolder fileLink openFolder" filepath="${folder}"
    title="${text("files.showInFolder")}">${head}</span>`;
  const html = markup`${link}${files}${more > 0 && markup`<br>${text("files.more", more)}`}`;
  return { html, icon: "fa-folder-open-o" };
}

/** How long an "is online" notice stays. */
const onlineNoticeMs = 25_000;
const online = new Map<number, () => void>();

/** Shows only the latest "is online" notice of each user, for a while. */
export function keepNewestOnline(uin: number, node: Element): void {
  online.get(uin)?.();
  const timer = setTimeout(() => online.get(uin)?.(), onlineNoticeMs);
  online.set(uin, () => {
    clearTimeout(timer);
    online.delete(uin);
    if (node.isConnected) removeNode(node);
  });
}
