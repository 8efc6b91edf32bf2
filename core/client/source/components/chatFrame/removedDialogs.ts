import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { codeDraftKey, joinLines } from "../../service/outbox/drafts.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { isListedDialog } from "../../service/outbox/serverRequests.ts";
import { offerUnsentText } from "../../ui/offerUnsentText.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Somebody has closed the conference for all. It is about to leave the lists. */
    conferenceClosed(uid: number): void;
    /** The user has no way into this dialog ("UIN-12", "UID-3") any more. It is about to leave the lists. */
    dialogGone(dialog: string): void;
  }
}

const storedName = "conferences-";

/** A dialog that is gone takes its input along: what the user was writing there is handed to him. */
export function recoverUnsentTexts(root: RootScope, { drafts, returnToDraft: giveUp }: Outbox): void {
  /**
   * By their names, the conferences that he is in, since one may also go while the program doesn't run, and the dialogs
   * whose words he has not been handed yet.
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

  /** Asks him whether he wants his words; false when there are none. */
  async function handBack(dialog: string, title: string): Promise<boolean> {
    giveUp(dialog);
    const code = codeDraftKey(dialog);
    await Promise.all([drafts.whenLoaded(dialog), drafts.whenLoaded(code), load()]);
    const changes = drafts.edits(dialog).map(({ text }) => text);
    const written = joinLines(drafts.text(dialog), ...changes, drafts.text(code)).trim();
    if (written) {
      remember(dialog, title);
      await offerUnsentText(written, title, `${text("conf.unsent")}\n`);
    }
    forget(dialog);
    return written !== "";
  }

  root.$on("conferenceClosed", async (_event, [uid]) => {
    const dialog = `UID-${uid}`;
    const name = dialogName(root, dialog);
    if (!name) return;
    const title = text("conf.closed", name);
    if (!(await handBack(dialog, title))) return toast(title);
    for (const place of [dialog, codeDraftKey(dialog)]) drafts.setText(place, "");
    for (const change of drafts.edits(dialog)) drafts.replaceEdit(dialog, change);
  });
  // What he wrote stays there, too: he may come back.
  root.$on("dialogGone", (_event, [dialog]) => {
    if (isListedDialog(root, dialog)) void handBack(dialog, dialogName(root, dialog));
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
    for (const [dialog, name] of before) if (!isListedDialog(root, dialog)) await handBack(dialog, name);
  });
  root.$on("addOrUpdateConfDialogs", (_event, [{ UID, ConfName }]) => {
    // A login brings hundreds.
    if (isStarted && root.LoginIsFinished) remember(`UID-${UID}`, ConfName);
  });
  // Whoever leaves one himself leaves his words there.
  root.$on("removeConfFromDialogs", (_event, [uid]) => {
    if (isStarted) forget(`UID-${uid}`);
  });
}
