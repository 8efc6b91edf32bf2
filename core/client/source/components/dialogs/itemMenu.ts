import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type MenuEntry, type MenuPlace, openMenu } from "../../ui/overlays.ts";
import type { ConferenceItem, PrivateItem } from "./dialogRows.ts";
import { isWebVisitor } from "./rows.ts";

/** The menu of a private dialog: bring the partner into a conference, or close the dialog. */
export function openPrivateMenu(
  root: RootScope,
  item: PrivateItem,
  conferences: readonly ConferenceItem[],
  place: MenuPlace,
): void {
  const invite = (uid: number) => () =>
    root.SendCMDToServer([CMD.cs_forcibly_join_to_text_channel, ovConst.SessionID, item.UIN, uid]);
  const canInvite = ovService.checkRights(CMD.RS.QAllowInvites) && !isWebVisitor(item) && item.UIN !== ovConst.VerlaUIN;
  const entries: MenuEntry[] = [];
  if (canInvite && conferences.length) {
    const children = conferences
      .toSorted((a, b) => ovService.sortAB(a.id, b.id))
      .map(({ Name, UID, userCount }) => ({ label: userCount ? `(${userCount}) ${Name}` : Name, run: invite(UID) }));
    entries.push({ label: ovService.Lang(714), icon: "plus", children });
  }
  entries.push({
    label: ovService.Lang(552),
    icon: "sign-out",
    run: () => void root.$broadcast("removeDialogFromList", [item.UIN]),
  });
  openMenu(entries, place);
}
