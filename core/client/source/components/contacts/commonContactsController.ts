import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { openMenu } from "../../ui/overlays.ts";
import { dialogEntry, inviteEntry, profileEntry } from "../dialogs/personMenu.ts";
import { type ContactList, contactsTool } from "./contactsTool.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server sends a new tree of its own accord. */
    newCommonContactList(list: ContactList): void;
  }
}
declare module "../../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers {
    [CMD.cs_get_common_contacts_list]: ContactList;
  }
}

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
      if (uin < 1 || ovService.IM(uin)) return;
      openMenu([dialogEntry(root, uin), ...profileEntry(root, uin), ...inviteEntry(root, uin)], place);
    },
  });
  // After a lost connection the list may be another one.
  root.registerRightsCheck("setRightsCommonContacts", tool.refresh);
  root.$on("newCommonContactList", (_event, [list]) => tool.load(list));
  root.$on("allUsersOnlineStatusesChanged", () => {
    if (onlyOnline()) tool.tree?.refresh();
  });
}
