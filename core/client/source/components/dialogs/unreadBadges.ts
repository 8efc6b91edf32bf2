import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { DialogRows } from "./dialogRows.ts";

/** Reports the number of dialogs with unread messages to the desktop and the conversation view. */
export function unreadBadges(root: RootScope, rows: DialogRows): { update(): void; checkBadges(): void } {
  let lastCount: number | undefined;
  let isChecked = false;
  const total = () => {
    const { conf, priv } = rows.unread();
    return conf + priv;
  };
  return {
    update() {
      const count = total();
      if (count === lastCount) return;
      lastCount = count;
      tellHost(CMD.ce_set_badge_count, count);
      root.$broadcast("setUniBadge", [count]);
      if (!count) tellHost(CMD.ce_break_blink);
    },
    /**
     * Stops the blinking of the tray icon if everything is read. Runs once per task, since a login calls it for each
     * dialog.
     */
    checkBadges() {
      if (isChecked) return;
      isChecked = true;
      queueMicrotask(() => {
        isChecked = false;
      });
      if (!total()) tellHost(CMD.ce_break_blink);
    },
  };
}
