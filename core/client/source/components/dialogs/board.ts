import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { openOrOffer } from "../../service/userAttention.ts";
import { text } from "../../ui/texts.ts";

/** Opens the notice board when there is a new notice. If the user is writing elsewhere, it is only offered. */
export function openBoardOnUpdate(root: RootScope, hasBoard: () => boolean): void {
  root.$on("receiveBBS", () => {
    if (!hasBoard()) return;
    const { EventsPopupOnNewBBS, EventsTrayBBSMsg } = ovConst.ClientSettings;
    const title = text("board.new");
    if (Number(EventsTrayBBSMsg) && !ovConst.isWindowFocused) tellHost(CMD.ce_show_notify, " ", title, "BBS", false);
    if (Number(EventsPopupOnNewBBS)) tellHost(CMD.ce_show_on_top);
    root.$broadcast("playSound", ["BBS"]);
    const open = () => void root.$broadcast("selectDialog", ["BBS"]);
    if (root.visibleFrame() === "BBS") root.$broadcast("refreshBBS");
    else openOrOffer(root, { kind: "board", target: "BBS", text: title, open });
  });
}
