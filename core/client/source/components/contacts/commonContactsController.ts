import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ContactRecord } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovConst } from "../../service/ovConst.ts";
import { scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { contactsTool } from "./contactsTool.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server has sent a new list without a request. */
    newCommonContactList(records: ContactRecord[]): void;
  }
}

/** All people of the organisation, in the groups of the server. */
export function commonContactsController(root: RootScope): void {
  const onlyOnline = () => Boolean(ovConst.ClientSettings.GeneralOnlyOnlineInCommonContacts);
  const tool = contactsTool(root, {
    name: "CommonContacts",
    list: "PublicContacts",
    title: "contacts.common",
    storageName: ovConst.storageOpts.COMMONTREE,
    emptyText: "contacts.nobody",
    request: (take) => root.SendCMDToServer([CMD.cs_get_common_contacts_list, ovConst.SessionID, take]),
    onlyOnline,
    openMenu(node, place) {
      const uin = (node.IsGroup ? 0 : node.UIN) ?? 0;
      if (uin > 0) openPersonMenu({ uin, name: node.DisplayName }, place);
    },
  });
  root.registerRightsCheck("setRightsCommonContacts", tool.refresh);
  root.$on("newCommonContactList", (_event, [list]) => tool.load(list));
  const refreshWhenIdle = scheduleIdleDraw(() => tool.tree?.refresh());
  root.$on("allUsersOnlineStatusesChanged", () => onlyOnline() && refreshWhenIdle());
}
