import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { pauseInTyping } from "../../service/looking.ts";
import { type Drafts, joined } from "../../service/outbox/drafts.ts";
import { shortened } from "../../ui/markup.ts";
import { ask, toast } from "../../ui/overlays.ts";
import { text, words } from "../../ui/texts.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Somebody has closed the conference for all, or, `unheard`, it is gone for the user. It is about to leave the lists. */
    conferenceClosed(uid: number, unheard?: boolean): void;
  }
}

/** A closed conference takes its input along, for good: what the user was writing there is handed to him. */
export function tellOfClosed(root: RootScope, drafts: Drafts): void {
  root.$on("conferenceClosed", async (_event, [uid, unheard = false]) => {
    const dialog = `UID-${uid}`;
    const name = dialogName(root, dialog);
    if (!name) return;
    const title = unheard ? name : text("conf.closed", name);
    await drafts.loaded(dialog);
    const changes = drafts.changes(dialog);
    const written = joined(drafts.text(dialog), ...changes.map(({ text }) => text)).trim();
    if (!written) return unheard || toast(title);
    await pauseInTyping();
    const message = `${text("conf.unsent")}\n${shortened(written, 300)}`;
    const answers = { confirm: ovService.Lang(1104), cancel: words.close };
    const isWanted = await ask({ title, message, ...answers, isUnasked: true });
    if (isWanted) void ovService.copyTextToClipboard(written);
    // He may have left it himself at another computer, and come back.
    if (unheard) return;
    drafts.keep(dialog, "");
    for (const change of changes) drafts.keepChange(dialog, change);
  });
}
