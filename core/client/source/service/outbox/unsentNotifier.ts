import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { text } from "../../ui/texts.ts";
import { dialogName } from "../dialogIds.ts";
import { isDialogShown } from "../userAttention.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The dialogs with a returned text that the user has not seen yet. */
    unsentChanged(dialogs: ReadonlySet<string>): void;
  }
}

interface UnsentNotifier {
  readonly dialogs: ReadonlySet<string>;
  /** Adds a dialog that was stored before a restart, without a toast. */
  restore(dialog: string): void;
  /** A text that was not delivered has returned to the draft of the dialog. */
  textReturned(dialog: string): void;
  /** The server has refused a message that can't return to a draft. */
  messageRefused(dialog: string): void;
  /** Called when the dialog is open. Returns whether there was something new to see. */
  markSeen(dialog: string): boolean;
  clear(): void;
}

/** Collects several dialogs in one toast. */
const toastDelayMs = 500;

/** Tells the user which dialogs have texts that were not delivered. */
export function createUnsentNotifier(root: RootScope): UnsentNotifier {
  let dialogs: ReadonlySet<string> = new Set();
  let unannounced = new Set<string>();

  function setDialogs(next: ReadonlySet<string>): void {
    dialogs = next;
    root.$broadcast("unsentChanged", [dialogs]);
  }

  function showToast(): void {
    const names = [...unannounced].map((dialog) => dialogName(root, dialog)).filter(Boolean);
    unannounced = new Set();
    if (names.length) root.$broadcast("shortErrorMsg", [text("unsent.back", names.join(", "))]);
  }

  return {
    get dialogs() {
      return dialogs;
    },
    restore: (dialog) => setDialogs(new Set([...dialogs, dialog])),
    textReturned(dialog) {
      if (isDialogShown(root, dialog)) return;
      if (!unannounced.size) setTimeout(showToast, toastDelayMs);
      unannounced.add(dialog);
      setDialogs(new Set([...dialogs, dialog]));
    },
    messageRefused(dialog) {
      const name = dialogName(root, dialog);
      // The name is empty if the conference is gone.
      root.$broadcast("shortErrorMsg", [name ? text("unsent.refused", name) : text("transfer.refused")]);
    },
    markSeen(dialog) {
      if (!dialogs.has(dialog)) return false;
      setDialogs(new Set([...dialogs].filter((other) => other !== dialog)));
      return true;
    },
    clear: () => setDialogs(new Set()),
  };
}
