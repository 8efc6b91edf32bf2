import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

/** News on the bulletin board brings it up, for whoever has one. */
export function followBoard(root: RootScope, hasBoard: () => boolean): void {
  root.$on("receiveBBS", () => {
    if (!hasBoard()) return;
    const { EventsPopupOnNewBBS, EventsTrayBBSMsg } = ovConst.ClientSettings;
    if (EventsPopupOnNewBBS) tellHost(CMD.ce_show_on_top);
    root.$broadcast("playSound", ["BBS"]);
    root.$broadcast("selectDialog", ["BBS"]);
    root.$broadcast("refreshBBS", [Boolean(EventsTrayBBSMsg)]);
  });
}
