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
import { filePreview, picturePreview, withOwnName } from "./previews.ts";
import { type Chosen, togetherSender } from "./sendTogether.ts";

const { msgType } = CMD;

const pictures = "image/png, image/gif, image/jpeg, image/jpg";
/** What a browser can show as a picture. The photos of some phones are none of these. */
const shownTypes = /^image\/(png|gif|jpeg|webp|bmp|avif|svg)/;
/** Larger pictures travel as files, in bytes. */
const largestPicture = 10_000_000;

export type ChatTransfers = ReturnType<typeof chatTransfers>;

/** Sends files to dialogs ("UIN-12"), and fetches those of the messages there. */
export function chatTransfers(root: RootScope, unsent: UnsentFiles) {
  const nameOf = ({ chatType, ID }: Target) => dialogName(root, `${chatType}-${ID}`) || text("conf.gone");
  const manager = new DownloadUploadManager(root, {
    name: "ChatFrame",
    takesOthers: true,
    done: ({ chatType, ID }, message, origin) => root.sendMessage(`${chatType}-${ID}`, message, origin),
    changed: () => strips.changed(),
    left: () => root.$broadcast("focusToEnterChat"),
    unsent,
    nameOf,
  });
  const { strip, uploads } = manager;
  strips.add({ id: "chatTransfers", group: "below", fits: () => strip.isShown, draw: () => html`${strip.element}` });

  // A login has begun. What the user before has left here is no business of the next one.
  let owner = userKey();
  root.$on("setPrivatDialogsIdx", () => {
    if (owner !== userKey()) strip.clear();
    owner = userKey();
  });

  root.$on("removeConfFromDialogs", (_event, [ID]) => uploads.giveUp({ chatType: "UID", ID }));

  const sendTogether = togetherSender(root, { strip, unsent, nameOf });

  /** Whoever sends something sees the end of the dialog, where it comes to stand. */
  function aimAt(dialog: string): Target {
    root.$broadcast("showNewest", [dialog]);
    return targetOf(dialog);
  }

  function choose(dialog: string, Type: number): void {
    const accept = Type === msgType.IMAGE_NEW ? pictures : "";
    // The chooser can be told to show all files. Whoever got one of those as a picture would see nothing.
    const typeOf = ({ type }: File) => (accept && !shownTypes.test(type) ? msgType.FILE_NEW : Type);
    openChooser(root, { accept }, (files) => {
      for (const [type, some] of Map.groupBy(files, typeOf)) send(some, type, dialog, "n_file");
    });
  }

  function send(files: File[], Type: number, dialog: string, counter: string): void {
    root.$broadcast("setStatValue", [counter, 1, false]);
    void uploads.uploadFiles(files, Type, aimAt(dialog));
  }

  /** A browser makes a file of everything in the folder before it tells which one it is. */
  async function chooseFolder(dialog: string): Promise<void> {
    const send = (chosen: Chosen) => sendTogether(chosen, aimAt(dialog));
    const sendPlace = (path: string) => send({ places: { paths: [path] } });
    if (navigator.userAgent.includes("Electron")) {
      const path = await askHost(CMD.ce_file_set_new_folder_for_user, "");
      if (path) void sendPlace(path);
      return;
    }
    openChooser(root, { webkitdirectory: true }, async (files) => {
      const [first] = files;
      const path = first && placeOfFolder(await orvaneHost.pathForFile(first), first.webkitRelativePath);
      void (path ? sendPlace(path) : send(await collectFileList(root, files)));
    });
  }

  /** Files and folders that were dropped: one file goes as it is, everything else as one message. */
  async function drop(
    items: DataTransferItem[],
    dialog: string,
    isAsked = Boolean(ovConst.ClientSettings.PreviewDropFile),
  ): Promise<void> {
    const files = items.flatMap((item) => item.getAsFile() ?? []);
    const [first] = files;
    if (first && items.length === 1 && !items[0]?.webkitGetAsEntry()?.isDirectory) {
      const isPicture = isAsked && pictures.includes(first.type || "-");
      if (isPicture && first.size < largestPicture) return sendPicture(first, "", dialog);
      if (isAsked && !(await filePreview([first.name]))) return;
      return send(files, isPicture ? msgType.IMAGE_NEW : msgType.FILE_NEW, dialog, "n_file_drag");
    }
    const paths = await Promise.all(files.map((file) => orvaneHost.pathForFile(file)));
    const isOnDisk = paths.length === items.length && paths.every(Boolean);
    let chosen: Chosen = isOnDisk ? { places: { paths } } : await collectDataTransferItems(root, items);
    if (isAsked) {
      if (!("road" in chosen)) chosen = await collectPlaces(root, chosen.places, new AbortController().signal);
      const names = chosen.files.map(({ Name }) => Name);
      if (!(await filePreview(names, { folders: chosen.folders.length }))) return;
    }
    void sendTogether(chosen, aimAt(dialog));
  }

  /** What was pasted. Copied cells come as their picture and their text; who doesn't want the picture gets the text. */
  async function paste(files: File[], caption: string, dialog: string, insert: (text: string) => void): Promise<void> {
    const [first] = files;
    const isPicture = files.length === 1 && first !== undefined && pictures.includes(first.type || "-");
    if (isPicture && first.size < largestPicture) return sendPicture(first, caption, dialog, insert);
    const names = files.map(({ name }) => name);
    if (await filePreview(names, { write: insert })) send(files, msgType.FILE_NEW, dialog, "n_file_ctrlc");
  }

  async function sendPicture(
    source: File,
    Desc: string,
    dialog: string,
    insert?: (text: string) => void,
  ): Promise<void> {
    const resolution = await picturePreview(source, insert);
    if (!resolution) {
      // To insert nothing would delete what is selected there.
      if (Desc) insert?.(Desc);
      return;
    }
    const Type = Desc ? msgType.EXCEL_NEW : msgType.IMAGE_NEW;
    const file = await withOwnName(source);
    await uploads.uploadPageFile({ file, Type, resolution, Desc }, aimAt(dialog));
  }

  /** What the server did not take waits on the strip for its user. */
  function offer({ dialog, body, resend, discard, delivered }: RefusedMessage): void {
    if (delivered.aborted) return;
    const view = strip.begin("upload", titleOf(body), () => {}, nameOf(targetOf(dialog)));
    view.fail(text("transfer.refused"), resend, discard);
    delivered.addEventListener("abort", () => view.end());
  }

  return {
    files: manager,
    offer,
    offerKept: (left: QueuedFile[][]) => uploads.offer(left, (places, target) => void sendTogether({ places }, target)),
    choose,
    chooseFolder,
    drop,
    paste,
    sendPageFile: (source: PageFile, dialog: string) => void uploads.uploadPageFile(source, aimAt(dialog)),
  };
}

/** Files by their name, everything else by its kind and what was written to it. */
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

function openChooser(root: RootScope, options: Partial<HTMLInputElement>, take: (files: File[]) => void): void {
  document.getElementById("chosenFiles")?.remove();
  const input = document.createElement("input");
  Object.assign(input, { id: "chosenFiles", type: "file", multiple: true, hidden: true, ...options });
  const goOn = () => {
    endResultWait();
    // Enter would open the menu again.
    root.$broadcast("focusToEnterChat");
  };
  input.addEventListener("cancel", goOn);
  input.addEventListener("change", () => {
    input.remove();
    goOn();
    // The browser asks whether to send a folder. Whoever writes on may say no without having seen that.
    if (input.files?.length) take([...input.files]);
    else toast(text("transfer.noFolder"));
  });
  // An open menu lets no click beside it through: the field has its own before it stands in the page.
  input.click();
  document.body.append(input);
}
