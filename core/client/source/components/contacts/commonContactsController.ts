import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type MenuEntry, openMenu } from "../../ui/overlays.ts";
import { inviteEntry } from "../dialogs/itemMenu.ts";
import { type ContactList, contactsTool } from "./contactsTool.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server sends a new tree of its own accord. */
    newCommonContactList(list: ContactList): void;
  }
}
declare module "../../service/ovCmdParser/commands.ts" {
  interface ServerAnswers {
    [CMD.cs_get_common_contacts_list]: ContactList;
  }
}

const { RS } = CMD;

/** Everybody in the organisation, in the groups that the server keeps. */
export function commonContactsController(root: RootScope): void {
  const onlyOnline = () => Boolean(ovConst.ClientSettings.GeneralOnlyOnlineInCommonContacts);
  const tool = contactsTool(root, {
    name: "CommonContacts",
    title: 10,
    storageName: ovConst.storageOpts.COMMONTREE,
    nobody: "contacts.nobody",
    request: (take) => root.SendCMDToServer([CMD.cs_get_common_contacts_list, ovConst.SessionID, take]),
    onlyOnline,
    openMenu(node, place) {
      const uin = Number(node.IsGroup ? 0 : node.UIN);
      if (uin >= 1 && !ovService.IM(uin)) openMenu(personMenu(root, uin), place);
    },
  });
  // After a lost connection the list may be another one.
  root.registerRightsCheck("setRightsCommonContacts", tool.refresh);
  root.$on("newCommonContactList", (_event, [list]) => tool.load(list));
  root.$on("allUsersOnlineStatusesChanged", () => {
    if (onlyOnline()) tool.tree?.refresh();
  });
}

function personMenu(root: RootScope, uin: number): MenuEntry[] {
  const entries: MenuEntry[] = [
    { label: ovService.Lang(685), icon: "comment-o", run: () => void root.$broadcast("OpenPrivate", [uin]) },
  ];
  if (ovService.checkRights(RS.QAllowViewRemoteUserProfile) && root.$isAnswered("showUserProfile")) {
    const run = () => void root.$broadcast("setChatViewAndTools", [{ frame: "UserProfile", params: uin }]);
    entries.push({ label: ovService.Lang(721), icon: "user-o", run });
  }
  return [...entries, ...inviteEntry(root, uin, root.$broadcast("getChannelsList") ?? [])];
}
