import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A page that the panel opens in the middle of the window. */
export interface PageItem {
  frame: "Admin" | "Kanban" | "Forum" | "BBS" | "SendBroadcast";
  icon: string;
  label: string;
}

const { RS } = CMD;
const pages: readonly [frame: PageItem["frame"], right: number, icon: string, label: string | number][] = [
  ["Admin", RS.QWEBAllowAdmin, "gear", "Admin"],
  ["Kanban", RS.QKanbanAccess, "tasks", "Kanban"],
  ["Forum", RS.QForumAccess, "bookmark", 661],
  ["BBS", RS.QBBSView, "calendar", 556],
  ["SendBroadcast", RS.QBroadcasts, "bullhorn", 632],
];

/** The pages that exist and that the user may open. */
export function pageItems(root: RootScope): PageItem[] {
  return pages
    .filter(([frame, right]) => ovService.checkRights(right) && root.$isAnswered(`show${frame}`))
    .map(([frame, , icon, label]) => ({
      frame,
      icon,
      label: typeof label === "number" ? ovService.Lang(label) : label,
    }));
}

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
