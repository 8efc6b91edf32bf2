/** What can be done with a person, wherever one is shown. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type MenuEntry, type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { isWebVisitor } from "../../ui/person.ts";
import { canOpenProfile } from "../main/userActions.ts";
import type { PrivateItem } from "./dialogRows.ts";

/** The menu of a private dialog: bring the partner into a conference, or close the dialog. */
export function openPrivateMenu(root: RootScope, { UIN, Name }: PrivateItem, place: MenuPlace): void {
  const invite = isWebVisitor(Name) || UIN === ovConst.VerlaUIN ? [] : inviteEntry(root, UIN);
  const close = () => void root.$broadcast("removeDialogFromList", [UIN]);
  openMenu([...invite, { label: ovService.Lang(552), icon: "sign-out", run: close }], place);
}

export function dialogEntry(root: RootScope, uin: number): MenuEntry {
  return { label: ovService.Lang(685), icon: "comment-o", run: () => void root.$broadcast("OpenPrivate", [uin]) };
}

/** No entry for who may not see profiles; the same below. */
export function profileEntry(root: RootScope, uin: number): MenuEntry[] {
  if (!canOpenProfile(root)) return [];
  return [{ label: ovService.Lang(721), icon: "user-o", run: () => root.userActions.openUserProfile(uin) }];
}

/** Brings the person into one of the user's conferences. */
export function inviteEntry(root: RootScope, uin: number): MenuEntry[] {
  const conferences = root.$broadcast("getChannelsList") ?? [];
  if (!conferences.length || !ovService.checkRights(CMD.RS.QAllowInvites)) return [];
  const invite = (uid: number) => () =>
    root.SendCMDToServer([CMD.cs_forcibly_join_to_text_channel, ovConst.SessionID, uin, uid]);
  const children = conferences
    .toSorted((a, b) => ovService.sortAB(a.id, b.id))
    .map(({ Name, UID, userCount }) => ({ label: userCount ? `(${userCount}) ${Name}` : Name, run: invite(UID) }));
  return [{ label: ovService.Lang(714), icon: "plus", children }];
}
