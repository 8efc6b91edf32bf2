/** What the user sees of pasted and dropped files before they go. */

import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { icon } from "../../ui/elements.ts";
import { askConfirmation } from "../../ui/overlays.ts";
import { words } from "../../ui/texts.ts";
import { isTextKey } from "../../ui/userActivity.ts";

const shownFiles = 15;

interface Wording {
  title: string;
  confirm: string;
}
const sending = (title: 649 | 710): Wording => ({ title: ovService.Lang(title), confirm: ovService.Lang(19) });

/** These windows have no field: it takes the words that somebody adds there to what he sends. */
type Write = ((text: string) => void) | undefined;

async function withWords<T>(write: Write, show: () => Promise<T>): Promise<T> {
  let hasWords = false;
  const writeOn = (event: KeyboardEvent) => {
    const { key, target } = event;
    // A blank that no word precedes presses the button.
    if (!write || !isTextKey(event) || (key === " " && !hasWords) || (target as Element).matches("input, textarea"))
      return;
    hasWords = true;
    write(key);
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener("keydown", writeOn, { capture: true });
  try {
    return await show();
  } finally {
    removeEventListener("keydown", writeOn, { capture: true });
  }
}

/** Shows the picture; gives its size ("640x480") when it is to be sent. */
export function picturePreview(file: File, write?: Write, wording = sending(649)): Promise<string | undefined> {
  const address = URL.createObjectURL(file);
  const show = async () => {
    const picture = new Image();
    picture.src = address;
    picture.className = "ov-preview-picture";
    // One that can't be shown is sent all the same.
    await picture.decode().catch(() => {});
    const { naturalWidth, naturalHeight } = picture;
    const isMeant = await confirmSending(wording, html`${picture}`);
    return isMeant ? (naturalWidth ? `${naturalWidth}x${naturalHeight}` : "-") : undefined;
  };
  return withWords(write, show).finally(() => URL.revokeObjectURL(address));
}

export function filePreview(
  files: readonly string[],
  { folders = 0, write, wording = sending(710) }: { folders?: number; write?: Write; wording?: Wording } = {},
): Promise<boolean> {
  const more = Math.max(0, files.length - shownFiles) + folders;
  const rows = files.slice(0, shownFiles).map((name) => html`<li class="ov-cut">${icon("file-o")} ${name}</li>`);
  const message = html`<ul class="ov-preview-files">${rows}</ul>
      ${more ? ovService.myReplaceFormated(ovService.Lang(1002), { n: more }) : ""}`;
  return withWords(write, () => confirmSending(wording, message));
}

function confirmSending(wording: Wording, message: ReturnType<typeof html>): Promise<boolean> {
  // What was dropped comes from a window that lies in front.
  tellHost(CMD.ce_show_on_top, false, false, true);
  return askConfirmation({ ...wording, message, cancel: words.cancel });
}

/** The browser gives a picture that was copied as such, and not as a file, the same name each time. */
export async function withOwnName(picture: File): Promise<File> {
  const { name, type } = picture;
  if (name && (!name.startsWith("image.") || (await orvaneHost.pathForFile(picture)))) return picture;
  const now = ovService.formatDate(new Date(), "dd-mm-yyyy hh-nn-ss");
  return new File([picture], `Screenshot (${ovConst.UserInfo.Nick}) ${now}.png`, { type });
}
