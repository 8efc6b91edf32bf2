import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type MenuEntry, openMenu } from "../../ui/overlays.ts";
import type { OpenDialog } from "./openDialog.ts";

/** Messages that stay when the loaded history is put away. */
const keptMessages = 40;

/** What can be done with the open dialog as a whole. */
export function openDialogMenu(root: RootScope, dialog: OpenDialog, button: Element, closed: () => void): void {
  const { isConference, number } = dialog;
  const clear = isConference ? "clearConfHistory" : "clearPrivHistory";
  const entries: MenuEntry[] = [
    { label: ovService.Lang(683), icon: "calendar", run: () => void root.$broadcast(clear, [number, keptMessages]) },
    { label: ovService.Lang(1138), icon: "eraser", run: () => void root.$broadcast(clear, [number, 0, true]) },
  ];
  if (isConference && ovService.checkRights(CMD.RS.QAllowExitTextConfs)) {
    const run = () => void root.$broadcast("leaveConf", [number]);
    entries.push({ label: ovService.Lang(28), icon: "sign-out", apart: true, run });
  }
  if (!isConference && !ovConst.UserInfo.hasInvite) {
    const run = () => void root.$broadcast("removeDialogFromList", [number]);
    entries.push({ label: ovService.Lang(552), icon: "sign-out", apart: true, run });
  }
  openMenu(entries, button, closed);
}
