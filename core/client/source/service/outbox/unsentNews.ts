import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { text } from "../../ui/texts.ts";
import { dialogName } from "../dialogIds.ts";
import { isInView } from "../looking.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The dialogs to which something unsent came back, and which the user has not opened since. */
    unsentChanged(dialogs: ReadonlySet<string>): void;
  }
}

interface UnsentNews {
  readonly dialogs: ReadonlySet<string>;
  /** From an earlier start. */
  add(dialog: string): void;
  /** Something stands in the input of the dialog that was not sent. */
  cameBack(dialog: string): void;
  /** The server did not take something that can't come back. */
  refused(dialog: string): void;
  /** The dialog is open; true when there was something new to see. */
  see(dialog: string): boolean;
  forget(): void;
}

/** Several dialogs are told of together. */
const pause = 500;

/** Tells the user what did not reach the server, wherever he is. */
export function unsentNews(root: RootScope): UnsentNews {
  let dialogs: ReadonlySet<string> = new Set();
  let untold = new Set<string>();

  function change(next: ReadonlySet<string>): void {
    dialogs = next;
    root.$broadcast("unsentChanged", [dialogs]);
  }

  function tell(): void {
    const names = [...untold].map((dialog) => dialogName(root, dialog)).filter(Boolean);
    untold = new Set();
    if (names.length) root.$broadcast("shortErrorMsg", [text("unsent.back", names.join(", "))]);
  }

  return {
    get dialogs() {
      return dialogs;
    },
    add: (dialog) => change(new Set([...dialogs, dialog])),
    cameBack(dialog) {
      if (isInView(root, dialog)) return;
      if (!untold.size) setTimeout(tell, pause);
      untold.add(dialog);
      change(new Set([...dialogs, dialog]));
    },
    refused(dialog) {
      const name = dialogName(root, dialog);
      // A conference that is gone has none.
      root.$broadcast("shortErrorMsg", [name ? text("unsent.refused", name) : text("transfer.refused")]);
    },
    see(dialog) {
      if (!dialogs.has(dialog)) return false;
      change(new Set([...dialogs].filter((other) => other !== dialog)));
      return true;
    },
    forget: () => change(new Set()),
  };
}
