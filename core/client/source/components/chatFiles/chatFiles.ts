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
import { text } from "../../ui/texts.ts";
import type { ChatTransfers } from "./chatTransfers.ts";
import { addMediaActions } from "./mediaActions.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Uploads a file that exists only in the page, such as a recording, and sends it to a dialog ("UIN-12"). */
    sendPageFile(dialog: string, source: PageFile): void;
    /**
     * Stores a file and offers it to the user at the next login, unless it is sent or dropped before. Replaces a stored
     * file of the same name. Resolves when the file is on disk.
     */
    keepPageFile(dialog: string, source: PageFile): Promise<void>;
    dropPageFile(name: string): void;
  }
}

const { RS, msgType } = CMD;

const fileRight = ({ isConference }: OpenDialog) => (isConference ? RS.QTxtConfSendFiles : RS.QPrivInsertFiles);
const pictureRight = ({ isConference }: OpenDialog) => (isConference ? RS.QSendImages : RS.QImagesPrivates);

/**
 * Files in the conversation: the actions that send them, and those for received ones. The code that transfers them is
 * loaded lazily.
 */
export function chatFiles(root: RootScope, outbox: Pick<Outbox, "recentOrigins">): void {
  const unsent = new UnsentFiles(({ chatType, ID }) => readDialogId(`${chatType}-${ID}`) !== undefined);
  const withTransfers = lazyLoad<ChatTransfers>(async () =>
    (await import("./chatTransfers.ts")).chatTransfers(root, unsent),
  );

  let user = "";
  root.$on("restoreMessage", async () => {
    // After a reconnect the page still has the files.
    if (user === userKey()) return;
    user = userKey();
    const left = await unsent.left(await outbox.recentOrigins()).catch(() => []);
    if (left.length && user === userKey()) withTransfers((transfers) => transfers.offerKept(left));
  });

  root.$on("messageRefused", (_event, [refused]) => withTransfers((transfers) => transfers.offer(refused)));

  for (const name of transferEvents) {
    // All these events have the same parameters, hence the cast.
    const event = name as "on_file_download_complete";
    root.$on(event, (_event, args) => withTransfers(({ files }) => files.events[event](...args)));
  }
  root.HostErrors[CMD.errHost.eFileDownload] = ({ msg, params }) =>
    root.$broadcast("on_file_download_failed", [String(params[1]), msg]);

  const choose = (open: (transfers: ChatTransfers) => void) => {
    // Ignores a repeated key press while the chooser is still opening.
    if (isAwaiting()) return;
    awaitResult();
    // The file chooser of the system takes the focus from the window.
    addEventListener("blur", endResultWait, { once: true });
    withTransfers(open);
  };
  attachActions.add({
    id: "sendImageBtn",
    group: "attach",
    order: 2,
    icon: "file-image-o",
    right: pictureRight,
    label: () => text("image"),
    run: ({ id }) => choose((transfers) => transfers.choose(id, msgType.IMAGE_NEW)),
  });
  attachActions.add({
    id: "sendFilesBtn",
    group: "attach",
    order: 3,
    icon: "files-o",
    key: { key: ovConst.keyCodes.f5 },
    right: fileRight,
    label: () => text("file"),
    run: ({ id }) => choose((transfers) => transfers.choose(id, msgType.FILE_NEW)),
  });
  attachActions.add({
    id: "sendFolderBtn",
    group: "attach",
    order: 4,
    icon: "folder-open-o",
    right: fileRight,
    label: () => text("folder"),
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
    return unsent.add([{ batch: storedBatch(name), name, target: { chatType, ID }, source }]);
  };
  root.dropPageFile = (name) => unsent.remove(storedBatch(name));
  addMediaActions(root, (use) => withTransfers(({ files }) => use(files)));

  /**
   * Returns the dialog if the user may send files there. Otherwise shows an error, unless the pasted text can be
   * inserted instead.
   */
  function findTarget(dialogId = root.GetChatTypeID(), hasText = false): string | undefined {
    const dialog = readDialogId(dialogId);
    const isConference = dialog?.type === "UID";
    const needed = isConference ? [RS.QTxtConfSendFiles, RS.QSendImages] : [RS.QPrivInsertFiles, RS.QImagesPrivates];
    if (dialog && needed.some((right) => ovService.checkRights(right))) return `${dialog.type}-${dialog.id}`;
    if (hasText) return undefined;
    const refusal = isConference ? 222 : 220;
    root.$broadcast("ErrorMsg", [refusal, ovService.Error(refusal)]);
    return undefined;
  }

  // On a busy page the drop event may come after the next click, which may have opened another dialog. Files go to the
  // dialog that was open during the drag.
  let dragTarget: string | undefined;
  let hasClicked = false;
  const onDrag = ({ type, relatedTarget }: DragEvent) => {
    if (type === "dragenter" && !relatedTarget) hasClicked = false;
    if (!hasClicked) dragTarget = root.GetChatTypeID();
  };
  const onPointerDown = () => {
    hasClicked = true;
  };
  for (const type of ["dragenter", "dragover"] as const) addEventListener(type, onDrag, { capture: true });
  addEventListener("pointerdown", onPointerDown, { capture: true });
  root.$on("on_file_drop", (_event, [data]) => {
    const dialog = findTarget(dragTarget);
    const items = filesIn(data);
    const input = document.querySelector<HTMLTextAreaElement>("#enterChatTextChatFrame");
    if (!dialog || !items.length || !input) return;
    const message = { field: input, before: input.value };
    withTransfers((transfers) => void transfers.drop(items, dialog, message));
  });

  document.addEventListener("paste", (event) => {
    const files = [...(event.clipboardData?.files ?? [])];
    const input = event.target;
    if (!files.length || !(input instanceof HTMLTextAreaElement) || input.id !== "enterChatTextChatFrame") return;
    const caption = event.clipboardData?.getData("text/plain") ?? "";
    // Copied table cells come with a picture, which always has this name. A copied file comes with its path.
    const areCells = caption !== "" && files[0]?.name === "image.png";
    const dialog = findTarget(undefined, areCells);
    if (dialog || !areCells) event.preventDefault();
    if (!dialog) return;
    const items = event.clipboardData ? filesIn(event.clipboardData) : [];
    const hasFolder = items.some((item) => item.webkitGetAsEntry()?.isDirectory);
    const message = { field: input, before: input.value };
    // Impatient users paste again before the preview has taken the focus. The same would be sent once more.
    // Each paste has its own listener: the end of an earlier upload must not end the check for this one.
    const opening = new AbortController();
    const { signal } = opening;
    const ignoreSame = (again: ClipboardEvent) => {
      const isSame = again.clipboardData?.files[0]?.name === files[0]?.name;
      if (!isSame || root.GetChatTypeID() !== dialog) return;
      again.preventDefault();
      again.stopPropagation();
    };
    input.addEventListener("paste", ignoreSame, { signal });
    input.addEventListener("blur", () => opening.abort(), { signal });
    withTransfers((transfers) => {
      const sent = hasFolder
        ? transfers.drop(items, dialog, message, true)
        : transfers.paste(files, caption, dialog, message);
      void sent.finally(() => opening.abort());
    });
  });
}

const storedBatch = (name: string): string => `kept ${name}`;

/** Copies the items, because they can only be read while the event is handled. */
const filesIn = (data: DataTransfer): DataTransferItem[] =>
  [...data.items].filter(({ kind }) => kind === "file").map(snapshot);

function snapshot(item: DataTransferItem): DataTransferItem {
  const [entry, file] = [item.webkitGetAsEntry(), item.getAsFile()];
  const { kind, type } = item;
  return { kind, type, webkitGetAsEntry: () => entry, getAsFile: () => file, getAsString: () => {} };
}
