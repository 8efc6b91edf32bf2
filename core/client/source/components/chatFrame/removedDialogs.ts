import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { codeDraftKey, joinLines } from "../../service/outbox/drafts.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { isListedDialog } from "../../service/outbox/serverRequests.ts";
import { runUnsolicited } from "../../ui/keyboardFocus.ts";
import { shorten } from "../../ui/markup.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The conference was closed for everyone and is about to be removed from the lists. */
    conferenceClosed(uid: number): void;
    /** The user has lost access to this dialog ("UIN-12", "UID-3"), which is about to be removed from the lists. */
    dialogGone(dialog: string): void;
  }
}

const storedName = "conferences-";
const maxPreviewLength = 300;

/** Offers the user their unsent text when its dialog is gone. */
export function recoverUnsentTexts(root: RootScope, { drafts, returnToDraft }: Outbox): void {
  /**
   * Names of dialogs by their ID: the user's conferences, since one may be closed while the client isn't running, and
   * removed dialogs whose text wasn't offered yet.
   */
  const names: Record<string, string> = {};
  let loading: Promise<unknown> | undefined;
  const load = () => {
    loading ??= root.userStorage.read(storedName).then((stored) => Object.assign(names, stored));
    return loading;
  };
  const remember = (dialog: string, name: string) => {
    names[dialog] = name;
    root.userStorage.set(storedName, names);
  };
  const forget = (dialog: string) => {
    delete names[dialog];
    root.userStorage.set(storedName, names);
  };
  let isStarted = false;

  /** Offers to copy the unsent text of a dialog. Returns false if there is none. */
  async function offerText(dialog: string, title: string): Promise<boolean> {
    returnToDraft(dialog);
    const code = codeDraftKey(dialog);
    await Promise.all([drafts.whenLoaded(dialog), drafts.whenLoaded(code), load()]);
    const changes = drafts.edits(dialog).map(({ text }) => text);
    const written = joinLines(drafts.text(dialog), ...changes, drafts.text(code)).trim();
    if (written) {
      remember(dialog, title);
      const message = `${text("conf.unsent")}\n${shorten(written, maxPreviewLength)}`;
      const question = { title, message, confirm: text("copy"), cancel: text("close") };
      if (await runUnsolicited(() => askConfirmation(question))) void ovService.copyTextToClipboard(written);
    }
    forget(dialog);
    return written !== "";
  }

  root.$on("conferenceClosed", async (_event, [uid]) => {
    const dialog = `UID-${uid}`;
    const name = dialogName(root, dialog);
    if (!name) return;
    const title = text("conf.closed", name);
    if (!(await offerText(dialog, title))) return toast(title);
    for (const key of [dialog, codeDraftKey(dialog)]) drafts.setText(key, "");
    for (const change of drafts.edits(dialog)) drafts.replaceEdit(dialog, change);
  });
  // The drafts are offered but not deleted, since the user may get access again.
  root.$on("dialogGone", (_event, [dialog]) => {
    if (isListedDialog(root, dialog)) void offerText(dialog, dialogName(root, dialog));
  });

  root.$on("restoreMessage", async () => {
    await load();
    const before = isStarted ? [] : Object.entries(names);
    isStarted = true;
    root.$broadcast("getForwardTargets", [
      ({ confs }) => {
        for (const { UID, Name } of confs) remember(`UID-${UID}`, Name);
      },
    ]);
    for (const [dialog, name] of before) if (!isListedDialog(root, dialog)) await offerText(dialog, name);
  });
  root.$on("addOrUpdateConfDialogs", (_event, [{ UID, ConfName }]) => {
    // A login sends hundreds of these events. Its conferences are stored all at once, above.
    if (isStarted && root.LoginIsFinished) remember(`UID-${UID}`, ConfName);
  });
  // When the user leaves a conference, their drafts stay there and aren't offered.
  root.$on("removeConfFromDialogs", (_event, [uid]) => {
    if (isStarted) forget(`UID-${uid}`);
  });
}
