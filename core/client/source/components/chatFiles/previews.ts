/** Previews of pasted and dropped files, shown before they are sent. */

import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovComponents } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { icon } from "../../ui/elements.ts";
import { runAsResult, runUnsolicited } from "../../ui/keyboardFocus.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { isTextKey } from "../../ui/userActivity.ts";

const maxShownFiles = 15;

interface Wording {
  title: string;
  confirm: string;
}
const sendWording = (title: TextKey): Wording => ({ title: text(title), confirm: text("send") });

/** The message that the user was writing when they chose the files: its field, and the text in it at that time. */
export interface Message {
  field: HTMLTextAreaElement;
  before: string;
}

const openPreview = "vaadin-confirm-dialog[opened]:has(.ov-preview-picture, .ov-preview-files)";

/** The previews have no text field, so text that is typed there goes into the message. */
function typeInto({ field, before }: Message, event: KeyboardEvent): void {
  const { key, ctrlKey } = event;
  const target = event.target as Element;
  if (!target.closest(openPreview)) return;
  // No message begins with a space, and the user only gets to "Cancel" on purpose.
  const pressesButton = key === " " && (!field.value || target.matches("[slot=cancel-button]"));
  if (key === "Backspace" && field.value !== before) {
    const head = field.value.slice(0, field.selectionStart);
    const kept = ctrlKey ? head.trimEnd().replace(/(?<!\S)\S+$/, "") : head.replace(/.$/su, "");
    ovService.insertAtCursor(field, "", head.length - kept.length);
  } else if (isTextKey(event) && !pressesButton) ovService.insertAtCursor(field, key);
  else return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/**
 * Shows the picture. If the user confirms, returns its size ("640x480"), or "-" if that is unknown. `target` is the
 * dialog or page for which it was chosen (`GetChatTypeID`).
 */
export async function picturePreview(
  file: File,
  target: string,
  message: Message,
  wording = sendWording("files.sendingImage"),
): Promise<string | undefined> {
  const picture = new Image();
  picture.src = URL.createObjectURL(file);
  picture.className = "ov-preview-picture";
  // A picture that can't be shown can still be sent.
  await picture.decode().catch(() => {});
  const isConfirmed = await confirmSending(
    target,
    message,
    wording,
    html`${picture}`,
    ({ size }) => size === file.size,
  );
  URL.revokeObjectURL(picture.src);
  const { naturalWidth, naturalHeight } = picture;
  return isConfirmed ? (naturalWidth ? `${naturalWidth}x${naturalHeight}` : "-") : undefined;
}

export function filePreview(
  files: readonly string[],
  target: string,
  message: Message,
  { folders = 0, wording = sendWording("files.sendingFiles") }: { folders?: number; wording?: Wording } = {},
): Promise<boolean> {
  const more = Math.max(0, files.length - maxShownFiles) + folders;
  const rows = files.slice(0, maxShownFiles).map((name) => html`<li class="ov-cut">${icon("file-o")} ${name}</li>`);
  const list = html`<ul class="ov-preview-files">${rows}</ul>
      ${more ? ovService.myReplaceFormated(text("files.andMore"), { n: more }) : ""}`;
  return confirmSending(target, message, wording, list, ({ name }) => files.includes(name));
}

const hasLeft = (target: string): boolean => ovComponents.root.GetChatTypeID() !== target;

/**
 * Returns whether the user has opened another dialog since they chose the files. These would seem to go there, so the
 * user is told that nothing was sent.
 */
export function refuseIfLeft(target: string): boolean {
  if (hasLeft(target)) toast(text("transfer.left"));
  return hasLeft(target);
}

/** Asks whether to send what is shown. Opening another dialog means no: its name would be above the question. */
async function confirmSending(
  target: string,
  message: Message,
  wording: Wording,
  shown: ReturnType<typeof html>,
  isShown: (file: File) => boolean,
): Promise<boolean> {
  const { root } = ovComponents;
  const closing = new AbortController();
  const { signal } = closing;
  root.$on("setChatViewAndTools", () => hasLeft(target) && closing.abort(), { signal });
  // A click on a notification of the same dialog has focused its input, but Enter still answers the question.
  const sendButton = `${openPreview} [slot=confirm-button]`;
  root.$on("focusToEnterChat", () => document.querySelector<HTMLElement>(sendButton)?.focus(), { signal });
  addEventListener("keydown", (event) => typeInto(message, event), { capture: true, signal });
  // The preview is small: the user could mistake it for the next screenshot, and send the wrong one.
  const onPaste = (event: ClipboardEvent) => {
    const [file] = event.clipboardData?.files ?? [];
    // Impatient users paste the same file again.
    const isSame = file !== undefined && isShown(file);
    if (!isSame && (event.target as Element).closest(openPreview)) toast(text("transfer.pasteAgain"));
  };
  addEventListener("paste", onPaste, { signal });
  // After a drop, the window from which the files were dragged is in front.
  tellHost(CMD.ce_show_on_top, false, false, true);
  const ask = () => askConfirmation({ ...wording, message: shown, cancel: text("cancel"), signal });
  // Reading the files takes a while. If the user has only gone on with the message, a card in place of the question
  // would look as if the files were being sent. Text for another field must not end up in the message.
  const { activeElement } = document;
  const isWritingElsewhere = activeElement !== message.field && activeElement?.matches("input, textarea, iframe");
  const isConfirmed = !hasLeft(target) && (await (isWritingElsewhere ? runUnsolicited : runAsResult)(ask));
  if (!isConfirmed) refuseIfLeft(target);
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
