import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import {
  collectDataTransferItems,
  collectFileList,
  collectPlaces,
  placeOfFolder,
} from "../../../modules/ovtools/files/ovBundleFilesAssembler.ts";
import type { PageFile, Target } from "../../../modules/ovtools/files/ovUploaderViaServer.ts";
import type { QueuedFile, UnsentFiles } from "../../../modules/ovtools/files/unsentFiles.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../../modules/ovtools/other/ovStorage.ts";
import { readBundle, readFileBody } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { strips } from "../../service/contributionPoints.ts";
import { dialogName, readDialogId } from "../../service/dialogIds.ts";
import type { RefusedMessage } from "../../service/outbox/outbox.ts";
import type { OutgoingBody } from "../../service/outbox/outgoingBody.ts";
import { ovConst } from "../../service/ovConst.ts";
import { endResultWait } from "../../ui/keyboardFocus.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { filePreview, type Message, picturePreview, refuseIfLeft, withOwnName } from "./previews.ts";
import { type Chosen, createBundleSender } from "./sendTogether.ts";

const { msgType } = CMD;

const pictures = "image/png, image/gif, image/jpeg, image/jpg";
/** Types that browsers can show as pictures. Some phones take photos in other formats. */
const drawableTypes = /^image\/(png|gif|jpeg|webp|bmp|avif|svg)/;
/** In bytes. Larger pictures are sent as files. */
const maxPictureBytes = 10_000_000;

export type ChatTransfers = ReturnType<typeof chatTransfers>;

/** Sends files to dialogs ("UIN-12") and downloads those in their messages. */
export function chatTransfers(root: RootScope, unsent: UnsentFiles) {
  const nameOf = ({ chatType, ID }: Target) => dialogName(root, `${chatType}-${ID}`) || text("conf.gone");
  const manager = new DownloadUploadManager(root, {
    name: "ChatFrame",
    showsAllDownloads: true,
    done: ({ chatType, ID }, message, origin) => root.sendMessage(`${chatType}-${ID}`, message, origin),
    changed: () => strips.changed(),
    left: () => root.$broadcast("focusToEnterChat"),
    unsent,
    nameOf,
  });
  const { strip, uploads } = manager;
  strips.add({ id: "chatTransfers", group: "below", fits: () => strip.isShown, draw: () => html`${strip.element}` });

  // Called at each login. Another user must not see the transfers of the previous one.
  let owner = userKey();
  root.$on("setPrivatDialogsIdx", () => {
    if (owner !== userKey()) strip.clear();
    owner = userKey();
  });

  root.$on("removeConfFromDialogs", (_event, [ID]) => uploads.failUploadsTo({ chatType: "UID", ID }));

  const sendTogether = createBundleSender(root, { strip, unsent, nameOf });

  /** Returns the target of an upload, and scrolls the dialog to the end, where the message will appear. */
  function prepareTarget(dialog: string): Target {
    root.$broadcast("showNewest", [dialog]);
    return targetOf(dialog);
  }

  function choose(dialog: string, Type: number): void {
    const accept = Type === msgType.IMAGE_NEW ? pictures : "";
    // The user can switch the chooser to all files. Those that can't be shown as pictures are sent as files.
    const typeOf = ({ type }: File) => (accept && !drawableTypes.test(type) ? msgType.FILE_NEW : Type);
    openChooser(root, dialog, { accept }, (files) => {
      for (const [type, some] of Map.groupBy(files, typeOf)) send(some, type, dialog, "n_file");
    });
  }

  function send(files: File[], Type: number, dialog: string, counter: string): void {
    root.$broadcast("setStatValue", [counter, 1, false]);
    void uploads.uploadFiles(files, Type, prepareTarget(dialog));
  }

  /**
   * Electron uses the host's chooser: the browser's own creates a file object for everything in the folder before it
   * returns.
   */
  async function chooseFolder(dialog: string): Promise<void> {
    const send = (chosen: Chosen) => sendTogether(chosen, prepareTarget(dialog));
    const sendPath = (path: string) => send({ places: { paths: [path] } });
    if (navigator.userAgent.includes("Electron")) {
      markChooserOpen(true);
      const path = await askHost(CMD.ce_file_set_new_folder_for_user, "").finally(() => markChooserOpen(false));
      if (path && !refuseIfLeft(dialog)) void sendPath(path);
      return;
    }
    openChooser(root, dialog, { webkitdirectory: true }, async (files) => {
      const [first] = files;
      const path = first && placeOfFolder(await orvaneHost.pathForFile(first), first.webkitRelativePath);
      void (path ? sendPath(path) : send(await collectFileList(root, files)));
    });
  }

  /** Sends dropped files and folders: a single file as such, everything else together as one message. */
  async function drop(
    items: DataTransferItem[],
    dialog: string,
    message: Message,
    hasPreview = Boolean(ovConst.ClientSettings.PreviewDropFile),
  ): Promise<void> {
    // If the drop left the focus in a search field, the preview would wait as a card.
    if (hasPreview) root.$broadcast("focusToEnterChat");
    const files = items.flatMap((item) => item.getAsFile() ?? []);
    const [first] = files;
    if (first && items.length === 1 && !items[0]?.webkitGetAsEntry()?.isDirectory) {
      const isPicture = hasPreview && pictures.includes(first.type || "-");
      if (isPicture && first.size < maxPictureBytes) return sendPicture(first, "", dialog, message);
      if (hasPreview && !(await filePreview([first.name], dialog, message))) return;
      return send(files, isPicture ? msgType.IMAGE_NEW : msgType.FILE_NEW, dialog, "n_file_drag");
    }
    const paths = await Promise.all(files.map((file) => orvaneHost.pathForFile(file)));
    const isOnDisk = paths.length === items.length && paths.every(Boolean);
    let chosen: Chosen = isOnDisk ? { places: { paths } } : await collectDataTransferItems(root, items);
    if (hasPreview) {
      if (!("source" in chosen)) chosen = await collectPlaces(root, chosen.places, new AbortController().signal);
      const names = chosen.files.map(({ Name }) => Name);
      if (!(await filePreview(names, dialog, message, { folders: chosen.folders.length }))) return;
    }
    void sendTogether(chosen, prepareTarget(dialog));
  }

  /**
   * Sends pasted files. Copied table cells come as a picture and as text; the text is inserted if the user rejects the
   * picture.
   */
  async function paste(files: File[], caption: string, dialog: string, message: Message): Promise<void> {
    const [first] = files;
    const isPicture = files.length === 1 && first !== undefined && pictures.includes(first.type || "-");
    if (isPicture && first.size < maxPictureBytes) return sendPicture(first, caption, dialog, message);
    const names = files.map(({ name }) => name);
    if (await filePreview(names, dialog, message)) send(files, msgType.FILE_NEW, dialog, "n_file_ctrlc");
  }

  async function sendPicture(source: File, Desc: string, dialog: string, message: Message): Promise<void> {
    const resolution = await picturePreview(source, dialog, message);
    if (!resolution) {
      // Inserting an empty text would delete the selected one.
      if (Desc && root.GetChatTypeID() === dialog) ovService.insertAtCursor(message.field, Desc);
      return;
    }
    const Type = Desc ? msgType.EXCEL_NEW : msgType.IMAGE_NEW;
    const file = await withOwnName(source);
    await uploads.uploadPageFile({ file, Type, resolution, Desc }, prepareTarget(dialog));
  }

  /** Shows a message that the server has refused, with buttons to resend or discard it. */
  function offer({ dialog, body, resend, discard, delivered }: RefusedMessage): void {
    if (delivered.aborted) return;
    const view = strip.begin("upload", titleOf(body), () => {}, nameOf(targetOf(dialog)));
    view.fail(text("transfer.refused"), resend, discard);
    delivered.addEventListener("abort", () => view.end());
  }

  return {
    files: manager,
    offer,
    offerKept: (left: QueuedFile[][]) =>
      uploads.offerResend(left, (places, target) => void sendTogether({ places }, target)),
    choose,
    chooseFolder,
    drop,
    paste,
    sendPageFile: (source: PageFile, dialog: string) => void uploads.uploadPageFile(source, prepareTarget(dialog)),
  };
}

/** Returns the name of a file or folder. For other messages: their type and comment. */
function titleOf({ Msg, MsgType }: OutgoingBody): string {
  const { Folders, Files } = (MsgType === msgType.BUNDLE_FILES && readBundle(Msg)) || {};
  const name = Folders?.[0]?.Path || Files?.[0]?.Name || readFileBody(Msg)?.FileName;
  if (name) return ovService.extractFileName(name);
  const comment = MsgType === msgType.FORWARD && Msg;
  return comment ? `${typeName(MsgType)}: ${comment}` : typeName(MsgType) || Msg;
}

function targetOf(dialog: string): Target {
  const { type = "", id = 0 } = readDialogId(dialog) ?? {};
  return { chatType: type, ID: id };
}

/** An open chooser counts as unsaved input, so that no other dialog opens by itself meanwhile. */
const markChooserOpen = (isOpen: boolean) => document.body.toggleAttribute("data-unsaved", isOpen);

function openChooser(
  root: RootScope,
  dialog: string,
  options: Partial<HTMLInputElement>,
  onChoose: (files: File[]) => void,
): void {
  document.getElementById("chosenFiles")?.remove();
  const input = document.createElement("input");
  Object.assign(input, { id: "chosenFiles", type: "file", multiple: true, hidden: true, ...options });
  markChooserOpen(true);
  const finish = () => {
    input.remove();
    markChooserOpen(false);
    endResultWait();
    // With the focus on the menu's button, Enter would open the menu again.
    root.$broadcast("focusToEnterChat");
  };
  input.addEventListener("cancel", finish);
  input.addEventListener("change", () => {
    finish();
    if (refuseIfLeft(dialog)) return;
    // The browser asks for permission to read a folder. A user who is typing may decline without having noticed the
    // question.
    if (input.files?.length) onChoose([...input.files]);
    else toast(text("transfer.noFolder"));
  });
  // An open menu blocks clicks outside of it, so the field is clicked before it is in the page.
  input.click();
  document.body.append(input);
}
