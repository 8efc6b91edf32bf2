/** Actions for a person, wherever one is shown. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type Person, personActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import { isDuplicateRequest, sendReliably } from "../../service/reliableSend.ts";
import { menuEntries } from "../../ui/contributions.ts";
import { type MenuEntry, type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { isWebVisitor } from "../../ui/person.ts";
import { text } from "../../ui/texts.ts";
import { canOpenProfile } from "./userActions.ts";

/** Opens the menu of a person. The caller's own entries appear above (`first`) and below (`last`) the common ones. */
export function openPersonMenu(
  person: Person,
  place: MenuPlace,
  { first = [], last = [] }: { first?: MenuEntry[]; last?: MenuEntry[] } = {},
): void {
  const common = ovService.IM(person.uin) ? [] : menuEntries(personActions, person);
  const [end, ...rest] = last;
  openMenu([...first, ...common, ...(end ? [{ ...end, apart: common.length > 0 }, ...rest] : [])], place);
}

export function addPersonActions(root: RootScope): void {
  personActions.add({
    id: "openPrivate",
    group: "person",
    order: 1,
    icon: "comment-o",
    label: () => text("dialogs.open"),
    fits: ({ inDialog }) => !inDialog,
    run: ({ uin }) => void root.$broadcast("OpenPrivate", [uin]),
  });
  personActions.add({
    id: "getUserInfo",
    group: "person",
    order: 2,
    icon: "user-o",
    label: () => text("person.profile"),
    fits: ({ uin }) => uin !== ovConst.VerlaUIN && canOpenProfile(root),
    run: ({ uin }) => root.userActions.openUserProfile(uin),
  });
  personActions.add({
    id: "inviteToConference",
    group: "person",
    order: 3,
    icon: "plus",
    right: CMD.RS.QAllowInvites,
    label: () => text("person.invite"),
    fits: ({ uin, name }) => uin !== ovConst.VerlaUIN && !isWebVisitor(name) && conferences(root).length > 0,
    choices: ({ uin }) =>
      conferences(root).map(({ Name, UID, userCount }) => ({
        label: userCount ? `(${userCount}) ${Name}` : Name,
        run() {
          // The search field in which the user has found the person is no longer needed.
          root.$broadcast("focusToEnterChat");
          // An invitation adds a message to the conference. So the index of the last message lets a person who has left
          // be invited again.
          if (isDuplicateRequest(`invite ${uin} ${UID}`, root.$broadcast("getFirstLastMsg", [UID, false, "UID"]) ?? 0))
            return;
          sendReliably(root, () =>
            root.SendCMDToServer([CMD.cs_forcibly_join_to_text_channel, ovConst.SessionID, uin, UID]),
          );
        },
      })),
  });
}

/** Conferences to which the user can invite a person. */
function conferences(root: RootScope) {
  return (root.$broadcast("getChannelsList") ?? []).toSorted((a, b) => ovService.sortAB(a.id, b.id));
}
