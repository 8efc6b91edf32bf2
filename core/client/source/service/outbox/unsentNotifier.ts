import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { text } from "../../ui/texts.ts";
import { dialogName } from "../dialogIds.ts";
import { isDialogShown } from "../userAttention.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The dialogs to which something unsent came back, and which the user has not opened since. */
    unsentChanged(dialogs: ReadonlySet<string>): void;
  }
}

interface UnsentNotifier {
  readonly dialogs: ReadonlySet<string>;
  /** From an earlier start. */
  restore(dialog: string): void;
  /** Something stands in the input of the dialog that was not sent. */
  textReturned(dialog: string): void;
  /** The server did not take something that can't come back. */
  messageRefused(dialog: string): void;
  /** The dialog is open; true when there was something new to see. */
  markSeen(dialog: string): boolean;
  clear(): void;
}

/** Several dialogs are told of together. */
const toastDelayMs = 500;

/** Tells the user what did not reach the server, wherever he is. */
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
      // A conference that is gone has none.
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
