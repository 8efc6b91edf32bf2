import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { text } from "../../ui/texts.ts";

/**
 * Shows a notification when the window is closed during a call. Closing it doesn't end the call, so users could be
 * heard and seen without knowing.
 */
export function notifyHiddenCall(root: RootScope): void {
  let notice = "";
  root.$on("mainWindowHidden", () => {
    const running = ovMediaSession.current();
    if (running?.phase !== ovMediaSession.PHASE.ACTIVE) return;
    const dialog = `${running.kind === ovMediaSession.KIND.PRIVATE ? "UIN" : "UID"}-${running.id}`;
    // The ID of the dialog's row. Message notifications use the dialog's own ID, so hiding this one leaves them open.
    notice = `d${dialog}`;
    tellHost(CMD.ce_show_notify, dialogName(root, dialog), text("call.goesOn"), notice, true);
  });
  const withdraw = () => {
    if (notice) tellHost(CMD.ce_hide_notify, notice);
    notice = "";
  };
  root.$on("on_mainWindowFocused", withdraw);
  ovMediaSession.onChange((now) => now || withdraw());
}
