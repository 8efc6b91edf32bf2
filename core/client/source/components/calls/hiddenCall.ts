import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { dialogName } from "../../service/dialogIds.ts";
import { text } from "../../ui/texts.ts";

/** To close the window ends no call, and whoever thinks so is heard and seen without knowing it. */
export function notifyHiddenCall(root: RootScope): void {
  let notice = "";
  root.$on("mainWindowHidden", () => {
    const running = ovMediaSession.current();
    if (running?.phase !== ovMediaSession.PHASE.ACTIVE) return;
    const dialog = `${running.kind === ovMediaSession.KIND.PRIVATE ? "UIN" : "UID"}-${running.id}`;
    // Named as the dialog's row is: the notice of a message there has the dialog's own name, and stays.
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
