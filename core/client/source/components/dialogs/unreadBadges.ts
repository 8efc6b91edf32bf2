import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { DialogRows } from "./dialogRows.ts";

/** Tells the desktop and the conversation view how many dialogs wait to be read, whenever that number has changed. */
export function unreadBadges(root: RootScope, rows: DialogRows): { update(): void; checkBadges(): void } {
  let told: number | undefined;
  let isChecked = false;
  const total = () => {
    const { conf, priv } = rows.unread();
    return conf + priv;
  };
  return {
    update() {
      const count = total();
      if (count === told) return;
      told = count;
      tellHost(CMD.ce_set_badge_count, count);
      root.$broadcast("setUniBadge", [count]);
      if (!count) tellHost(CMD.ce_break_blink);
    },
    /** The tray icon has nothing to blink for when everything is read. A login asks for each dialog of its list. */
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
