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
  const invite = isWebVisitor(item) || item.UIN === ovConst.VerlaUIN ? [] : inviteEntry(root, item.UIN, conferences);
  const close = {
    label: ovService.Lang(552),
    icon: "sign-out",
    run: () => void root.$broadcast("removeDialogFromList", [item.UIN]),
  };
  openMenu([...invite, close], place);
}

/** Brings a user into one of the conferences; no entry for who may not invite. */
export function inviteEntry(root: RootScope, uin: number, conferences: readonly ConferenceItem[]): MenuEntry[] {
  if (!conferences.length || !ovService.checkRights(CMD.RS.QAllowInvites)) return [];
  const invite = (uid: number) => () =>
    root.SendCMDToServer([CMD.cs_forcibly_join_to_text_channel, ovConst.SessionID, uin, uid]);
  const children = conferences
    .toSorted((a, b) => ovService.sortAB(a.id, b.id))
    .map(({ Name, UID, userCount }) => ({ label: userCount ? `(${userCount}) ${Name}` : Name, run: invite(UID) }));
  return [{ label: ovService.Lang(714), icon: "plus", children }];
}
