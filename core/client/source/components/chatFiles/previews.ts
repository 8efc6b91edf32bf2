/** Previews of pasted and dropped files, shown before they are sent. */

import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { icon } from "../../ui/elements.ts";
import { runAsResult } from "../../ui/keyboardFocus.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { text, words } from "../../ui/texts.ts";
import { isTextKey } from "../../ui/userActivity.ts";

const maxShownFiles = 15;

interface Wording {
  title: string;
  confirm: string;
}
const sendWording = (title: 649 | 710): Wording => ({ title: ovService.Lang(title), confirm: ovService.Lang(19) });

/**
 * Inserts text into the message, in place of the selection and the last `erased` characters before it. The previews
 * have no text field, so text that is typed there goes into the message.
 */
export type Write = (text: string, erased?: number) => void;

function suppress(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function withTyping<T>(write: Write, show: () => Promise<T>): Promise<T> {
  let typed: string | undefined;
  const onKeydown = (event: KeyboardEvent) => {
    const { key, ctrlKey, target } = event;
    // Text that is begun before the preview is there continues over it.
    const isInField = (target as Element).matches("input, textarea");
    if (key === "Backspace" && typed) {
      const kept = typed.replace(ctrlKey ? /\S*\s*$/ : /.$/, "");
      if (!isInField) write("", typed.length - kept.length);
      typed = kept;
      // A space before any other text presses the focused button.
    } else if (isTextKey(event) && (isInField || key !== " " || typed !== undefined)) {
      typed = (typed ?? "") + key;
      if (!isInField) write(key);
    } else return;
    if (!isInField) suppress(event);
  };
  // Impatient users paste again. The second preview would send the same once more. One that fades out is answered.
  const onPaste = (event: ClipboardEvent) => {
    const isAnswered = document.querySelector("vaadin-confirm-dialog:not([opened])") !== null;
    if (event.clipboardData?.files.length && !isAnswered) suppress(event);
  };
  const closing = new AbortController();
  const options = { capture: true, signal: closing.signal };
  addEventListener("keydown", onKeydown, options);
  addEventListener("paste", onPaste, options);
  return show().finally(() => closing.abort());
}

/**
 * Shows the picture. If the user confirms, returns its size ("640x480"), or "-" if that is unknown. `target` is the
 * dialog or page for which it was chosen (`GetChatTypeID`).
 */
export function picturePreview(
  file: File,
  target: string,
  write: Write,
  wording = sendWording(649),
): Promise<string | undefined> {
  const address = URL.createObjectURL(file);
  const show = async () => {
    const picture = new Image();
    picture.src = address;
    picture.className = "ov-preview-picture";
    // A picture that can't be shown can still be sent.
    await picture.decode().catch(() => {});
    const { naturalWidth, naturalHeight } = picture;
    const isConfirmed = await confirmSending(target, wording, html`${picture}`);
    return isConfirmed ? (naturalWidth ? `${naturalWidth}x${naturalHeight}` : "-") : undefined;
  };
  return withTyping(write, show).finally(() => URL.revokeObjectURL(address));
}

export function filePreview(
  files: readonly string[],
  target: string,
  { folders = 0, write, wording = sendWording(710) }: { folders?: number; write: Write; wording?: Wording },
): Promise<boolean> {
  const more = Math.max(0, files.length - maxShownFiles) + folders;
  const rows = files.slice(0, maxShownFiles).map((name) => html`<li class="ov-cut">${icon("file-o")} ${name}</li>`);
  const message = html`<ul class="ov-preview-files">${rows}</ul>
      ${more ? ovService.myReplaceFormated(ovService.Lang(1002), { n: more }) : ""}`;
  return withTyping(write, () => confirmSending(target, wording, message));
}

/** Asks whether to send what the message shows. Opening another dialog means no: its name would be above the question. */
async function confirmSending(target: string, wording: Wording, message: ReturnType<typeof html>): Promise<boolean> {
  const { root } = ovComponents;
  const hasLeft = () => root.GetChatTypeID() !== target;
  const closing = new AbortController();
  const { signal } = closing;
  root.$on("setChatViewAndTools", () => hasLeft() && closing.abort(), { signal });
  // A click on a notification of the same dialog has focused its input, but Enter still answers the question.
  const sendButton = "vaadin-confirm-dialog[opened] [slot=confirm-button]";
  root.$on("focusToEnterChat", () => document.querySelector<HTMLElement>(sendButton)?.focus(), { signal });
  // After a drop, the window from which the files were dragged is in front.
  tellHost(CMD.ce_show_on_top, false, false, true);
  // Reading the files takes a while, in which the user may have opened another dialog. If they have only begun to write,
  // a card in place of the question would look as if the files were being sent.
  const ask = () => askConfirmation({ ...wording, message, cancel: words.cancel, signal });
  const isConfirmed = !hasLeft() && (await runAsResult(ask));
  if (!isConfirmed && hasLeft()) toast(text("transfer.left"));
  closing.abort();
  return isConfirmed;
}

/**
 * Returns the picture with a name of its own. A browser gives the same name to all pictures that are copied as such,
 * not as files.
 */
export async function withOwnName(picture: File): Promise<File> {
  const { name, type } = picture;
  if (name && (!name.startsWith("image.") || (await orvaneHost.pathForFile(picture)))) return picture;
  const now = ovService.formatDate(new Date(), "dd-mm-yyyy hh-nn-ss");
  return new File([picture], `Screenshot (${ovConst.UserInfo.Nick}) ${now}.png`, { type });
}
