import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import {
  type Collected,
  collectDataTransferItems,
  collectFileList,
  routeMsgType,
} from "../../../modules/ovtools/files/ovBundleFilesAssembler.ts";
import { BundleSender } from "../../../modules/ovtools/files/ovBundleFilesSender.ts";
import type { PageFile, Target } from "../../../modules/ovtools/files/ovUploaderViaServer.ts";
import { originOf, type UnsentFiles } from "../../../modules/ovtools/files/unsentFiles.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readBundle, readFileBody } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import { typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { strips } from "../../service/contributionPoints.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import type { Body } from "../../service/outbox/bodies.ts";
import type { RefusedMessage } from "../../service/outbox/outbox.ts";
import { dialogName } from "../../service/outbox/unsentNews.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";
import { filePreview, picturePreview } from "./previews.ts";

const { msgType } = CMD;

const pictures = "image/png, image/gif, image/jpeg, image/jpg";
/** Larger pictures travel as files, in bytes. */
const largestPicture = 10_000_000;

export type ChatTransfers = ReturnType<typeof chatTransfers>;

/** Sends files to dialogs ("UIN-12"), and fetches those of the messages there. */
export function chatTransfers(root: RootScope, unsent: UnsentFiles) {
  const nameOf = ({ chatType, ID }: Target) => dialogName(root, `${chatType}-${ID}`);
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
  strips.add({ id: "chatTransfers", group: "below", fits: () => !strip.isEmpty, draw: () => html`${strip.element}` });

  // A login has begun. What the user before has left here is no business of the next one.
  let owner = ovConst.UserInfo.UIN;
  root.$on("setPrivatDialogsIdx", () => {
    if (owner !== ovConst.UserInfo.UIN) strip.clear();
    owner = ovConst.UserInfo.UIN;
  });

  function choose(dialog: string, Type: number): void {
    const accept = Type === msgType.IMAGE_NEW ? pictures : "";
    openChooser({ accept }, (files) => send(files, Type, dialog, "n_file"));
  }

  function send(files: File[], Type: number, dialog: string, counter: string): void {
    root.$broadcast("setStatValue", [counter, 1, false]);
    void uploads.uploadFiles(files, Type, targetOf(dialog));
  }

  function chooseFolder(dialog: string): void {
    openChooser({ webkitdirectory: true }, async (files) => {
      const stop = new AbortController();
      const [folder = ""] = files[0]?.webkitRelativePath.split("/") ?? [];
      const view = strip.begin("upload", folder, () => stop.abort());
      const collected = await collectFileList(files);
      view.end();
      if (!stop.signal.aborted) sendTogether(collected, dialog);
    });
  }

  /** Files and folders that were dropped: one file goes as it is, everything else as one message. */
  async function drop(items: DataTransferItem[], dialog: string): Promise<void> {
    const collected = await collectDataTransferItems(items);
    const files = [...collected.sources.values()].map(({ file }) => file);
    const isAsked = Boolean(ovConst.ClientSettings.PreviewDropFile);
    const [first] = files;
    const isPicture = isAsked && first !== undefined && pictures.includes(first.type || "-");
    if (isPicture && files.length === 1 && first.size < largestPicture) return sendPicture(first, "", dialog);
    if (isAsked && !(await filePreview(files, collected.folders.length))) return;
    if (routeMsgType(collected) === msgType.BUNDLE_FILES) sendTogether(collected, dialog);
    else send(files, isPicture ? msgType.IMAGE_NEW : msgType.FILE_NEW, dialog, "n_file_drag");
  }

  /** What was pasted. Copied cells come as their picture and their text; who doesn't want the picture gets the text. */
  async function paste(files: File[], caption: string, dialog: string, insert: (text: string) => void): Promise<void> {
    const [first] = files;
    const isPicture = files.length === 1 && first !== undefined && pictures.includes(first.type || "-");
    if (isPicture && first.size < largestPicture) {
      await sendPicture(first, caption, dialog, () => insert(caption));
    } else if (isPicture || (await filePreview(files, 0))) {
      send(files, msgType.FILE_NEW, dialog, "n_file_ctrlc");
    }
  }

  async function sendPicture(source: File, Desc: string, dialog: string, declined = () => {}): Promise<void> {
    const resolution = await picturePreview(source);
    if (!resolution) return declined();
    const file = isNamed(source) ? source : new File([source], screenshotName(), { type: source.type });
    const Type = Desc ? msgType.EXCEL_NEW : msgType.IMAGE_NEW;
    await uploads.uploadPageFile({ file, Type, resolution, Desc }, targetOf(dialog));
  }

  const bundles = new BundleSender(root);

  function sendTogether(collected: Collected, dialog: string): void {
    const { files, folders } = collected;
    if (!files.length && !folders.length) return;
    const stop = new AbortController();
    const user = ovConst.UserInfo.UIN;
    const batch = `bundle ${user} ${ovService.RandomHash(8)}`;
    const name = `${(folders[0] ?? files[0])?.Name}: ${ovService.Lang(975, [folders.length, files.length])}`;
    const target = targetOf(dialog);
    // Too much to be kept whole: what is left of it tells what to choose again.
    unsent.add([{ batch, name, target }]);
    const drop = () => user === ovConst.UserInfo.UIN && unsent.remove(batch);
    const view = strip.begin("upload", name, () => stop.abort());
    const sent = bundles.send(
      collected,
      dialog,
      ({ stage, done, total }) => {
        const [ready, all] = [done, total].map((bytes) => ovService.formatFileSize(bytes));
        const state = stage === "hash" ? text("transfer.preparing") : `${ready} / ${all}`;
        view.show({ state, percent: total ? (done * 100) / total : 100 });
      },
      stop.signal,
      originOf({ batch, name }),
    );
    const end = () => {
      drop();
      view.end();
    };
    sent.then(end, ({ message }: Error) => {
      if (stop.signal.aborted) end();
      else view.fail(`${nameOf(target)}: ${message}`, () => sendTogether(collected, dialog), drop);
    });
  }

  /** What the server did not take waits on the strip for its user. */
  function offer({ dialog, body, again, drop, arrived }: RefusedMessage): void {
    if (arrived.aborted) return;
    const view = strip.begin("upload", titleOf(body), () => {});
    view.fail(`${dialogName(root, dialog)}: ${text("transfer.refused")}`, again, drop);
    arrived.addEventListener("abort", () => view.end());
  }

  return {
    files: manager,
    offer,
    choose,
    chooseFolder,
    drop,
    paste,
    sendPageFile: (source: PageFile, dialog: string) => void uploads.uploadPageFile(source, targetOf(dialog)),
  };
}

/** Files by their name, everything else by its kind. */
function titleOf({ Msg, MsgType }: Body): string {
  const { Folders, Files } = (MsgType === msgType.BUNDLE_FILES && readBundle(Msg)) || {};
  const name = Folders?.[0]?.Path || Files?.[0]?.Name || readFileBody(Msg)?.FileName;
  return name ? ovService.extractFileName(name) : typeName(MsgType) || Msg;
}

function targetOf(dialog: string): Target {
  const { type = "", id = 0 } = readDialogId(dialog) ?? {};
  return { chatType: type, ID: id };
}

/** The browser gives a picture that was copied as such the same name each time. */
const isNamed = ({ name }: File): boolean => name !== "" && !name.startsWith("image.");

const screenshotName = (): string =>
  `Screenshot (${ovConst.UserInfo.Nick}) ${ovService.formatDate(new Date(), "dd-mm-yyyy hh-nn-ss")}.png`;

function openChooser(options: Partial<HTMLInputElement>, take: (files: File[]) => void): void {
  document.getElementById("chosenFiles")?.remove();
  const input = document.createElement("input");
  Object.assign(input, { id: "chosenFiles", type: "file", multiple: true, hidden: true, ...options });
  input.addEventListener("change", () => {
    input.remove();
    take([...(input.files ?? [])]);
  });
  document.body.append(input);
  input.click();
}
