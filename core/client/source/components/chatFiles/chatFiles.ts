import { CMD } from "../../../modules/cmd/cmd.ts";
import type { PageFile } from "../../../modules/ovtools/files/ovUploaderViaServer.ts";
import { transferEvents } from "../../../modules/ovtools/files/transferEvents.ts";
import { UnsentFiles } from "../../../modules/ovtools/files/unsentFiles.ts";
import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../../modules/ovtools/other/ovStorage.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions } from "../../service/contributionPoints.ts";
import { type OpenDialog, readDialogId } from "../../service/dialogIds.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { ovConst } from "../../service/ovConst.ts";
import { awaitResult, endResultWait, isAwaiting } from "../../ui/keyboardFocus.ts";
import type { ChatTransfers } from "./chatTransfers.ts";
import { addMediaActions } from "./mediaActions.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Uploads what only the page holds, such as a recording, and sends it to a dialog ("UIN-12"). */
    sendPageFile(dialog: string, source: PageFile): void;
    /**
     * Offers it to its user at the next login, unless it is sent or dropped till then. It takes the place of one with its
     * name. Resolves when it is on the disk.
     */
    keepPageFile(dialog: string, source: PageFile): Promise<void>;
    dropPageFile(name: string): void;
  }
}

const { RS, msgType } = CMD;

const fileRight = ({ isConference }: OpenDialog) => (isConference ? RS.QTxtConfSendFiles : RS.QPrivInsertFiles);
const pictureRight = ({ isConference }: OpenDialog) => (isConference ? RS.QSendImages : RS.QImagesPrivates);

/**
 * Files in the conversation: the ways to send them, and what can be done with those that came. What moves them is loaded
 * with the first one.
 */
export function chatFiles(root: RootScope, outbox: Pick<Outbox, "recentOrigins">): void {
  const unsent = new UnsentFiles(({ chatType, ID }) => readDialogId(`${chatType}-${ID}`) !== undefined);
  const withTransfers = lazyLoad<ChatTransfers>(async () =>
    (await import("./chatTransfers.ts")).chatTransfers(root, unsent),
  );

  let user = "";
  root.$on("restoreMessage", async () => {
    // After a lost connection the page still has them.
    if (user === userKey()) return;
    user = userKey();
    const left = await unsent.left(await outbox.recentOrigins()).catch(() => []);
    if (left.length && user === userKey()) withTransfers((transfers) => transfers.offerKept(left));
  });

  root.$on("messageRefused", (_event, [refused]) => withTransfers((transfers) => transfers.offer(refused)));

  for (const name of transferEvents) {
    // The events of all transfers have the same form.
    const event = name as "on_file_download_complete";
    root.$on(event, (_event, args) => withTransfers(({ files }) => files.events[event](...args)));
  }
  root.HostErrors[CMD.errHost.eFileDownload] = ({ msg, params }) =>
    root.$broadcast("on_file_download_failed", [String(params[1]), msg]);

  const choose = (open: (transfers: ChatTransfers) => void) => {
    // Whoever presses the key again, since nothing has come up yet, means one chooser.
    if (isAwaiting()) return;
    awaitResult();
    // The system's chooser takes the keyboard from the window.
    addEventListener("blur", endResultWait, { once: true });
    withTransfers(open);
  };
  attachActions.add({
    id: "sendImageBtn",
    group: "attach",
    order: 2,
    icon: "file-image-o",
    right: pictureRight,
    label: () => ovService.Lang(53),
    run: ({ id }) => choose((transfers) => transfers.choose(id, msgType.IMAGE_NEW)),
  });
  attachActions.add({
    id: "sendFilesBtn",
    group: "attach",
    order: 3,
    icon: "files-o",
    key: { key: ovConst.keyCodes.f5 },
    right: fileRight,
    label: () => ovService.Lang(568),
    run: ({ id }) => choose((transfers) => transfers.choose(id, msgType.FILE_NEW)),
  });
  attachActions.add({
    id: "sendFolderBtn",
    group: "attach",
    order: 4,
    icon: "folder-open-o",
    right: fileRight,
    label: () => ovService.Lang(974),
    run: ({ id }) => choose((transfers) => transfers.chooseFolder(id)),
  });
  root.sendPageFile = (dialog, source) =>
    withTransfers((transfers) => {
      transfers.sendPageFile(source, dialog);
      root.dropPageFile(source.file.name);
    });
  root.keepPageFile = (dialog, source) => {
    const { type: chatType = "", id: ID = 0 } = readDialogId(dialog) ?? {};
    const { name } = source.file;
    return unsent.add([{ batch: keptBatch(name), name, target: { chatType, ID }, source }]);
  };
  root.dropPageFile = (name) => unsent.remove(keptBatch(name));
  addMediaActions(root, (use) => withTransfers(({ files }) => use(files)));

  /** The dialog, if the user may send files there. Otherwise he is told so, unless their text will do. */
  function aim(place = root.GetChatTypeID(), hasText = false): string | undefined {
    const dialog = readDialogId(place);
    const isConference = dialog?.type === "UID";
    const needed = isConference ? [RS.QTxtConfSendFiles, RS.QSendImages] : [RS.QPrivInsertFiles, RS.QImagesPrivates];
    if (dialog && needed.some((right) => ovService.checkRights(right))) return `${dialog.type}-${dialog.id}`;
    if (hasText) return undefined;
    const refusal = isConference ? 222 : 220;
    root.$broadcast("ErrorMsg", [refusal, ovService.Error(refusal)]);
    return undefined;
  }

  // A busy page hears of a drop after the next click, which may have opened another dialog.
  let under: string | undefined;
  let hasClicked = false;
  const follow = ({ type, relatedTarget }: DragEvent) => {
    if (type === "dragenter" && !relatedTarget) hasClicked = false;
    if (!hasClicked) under = root.GetChatTypeID();
  };
  const stay = () => {
    hasClicked = true;
  };
  for (const type of ["dragenter", "dragover"] as const) addEventListener(type, follow, { capture: true });
  addEventListener("pointerdown", stay, { capture: true });
  root.$on("on_file_drop", (_event, [data]) => {
    const dialog = aim(under);
    const items = filesIn(data);
    if (dialog && items.length) withTransfers((transfers) => void transfers.drop(items, dialog));
  });

  document.addEventListener("paste", (event) => {
    const files = [...(event.clipboardData?.files ?? [])];
    const input = event.target;
    if (!files.length || !(input instanceof HTMLTextAreaElement) || input.id !== "enterChatTextChatFrame") return;
    const caption = event.clipboardData?.getData("text/plain") ?? "";
    // Copied cells come with their picture, which always has this name; a copied file comes with its path.
    const areCells = caption !== "" && files[0]?.name === "image.png";
    const dialog = aim(undefined, areCells);
    if (dialog || !areCells) event.preventDefault();
    if (!dialog) return;
    const items = event.clipboardData ? filesIn(event.clipboardData) : [];
    const hasFolder = items.some((item) => item.webkitGetAsEntry()?.isDirectory);
    const insert = (text: string) => void ovService.insertAtCursor(input, text);
    withTransfers((transfers) => {
      if (hasFolder) void transfers.drop(items, dialog, true);
      else void transfers.paste(files, caption, dialog, insert);
    });
  });
}

const keptBatch = (name: string): string => `kept ${name}`;

/** They can be read only while the event runs. */
const filesIn = (data: DataTransfer): DataTransferItem[] =>
  [...data.items].filter(({ kind }) => kind === "file").map(snapshot);

function snapshot(item: DataTransferItem): DataTransferItem {
  const [entry, file] = [item.webkitGetAsEntry(), item.getAsFile()];
  const { kind, type } = item;
  return { kind, type, webkitGetAsEntry: () => entry, getAsFile: () => file, getAsString: () => {} };
}
