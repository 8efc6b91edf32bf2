import { html, nothing } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { CommandArgument, ServerRequestCode } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ContactNode, ContactRecord } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ButtonsListWithContext } from "../../../modules/ovtools/widgets/buttonsListWithContext/index.ts";
import { ovConst } from "../../service/ovConst.ts";
import { isDuplicateRequest, sendReliably } from "../../service/reliableSend.ts";
import { openMenu, toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { contactsTool } from "./contactsTool.ts";

/** The user's own groups and contacts. Changing them requires a right. */
export function personalContactsController(root: RootScope): void {
  const canChange = () => ovService.checkRights(CMD.RS.QContactsListChange);
  /**
   * ID of the contact that was just added. The server doesn't respond to that, so only the next list shows whether it
   * was accepted.
   */
  let added: number | undefined;
  const tool = contactsTool(root, {
    name: "PersonalContacts",
    list: "PersonalContacts",
    title: "contacts.personal",
    storageName: ovConst.storageOpts.PERSONALTREE,
    emptyText: "contacts.noPersonal",
    request(take) {
      const expected = added;
      added = undefined;
      const { SessionID } = ovConst;
      const check = (records: ContactRecord[]) => {
        take(records);
        // After a reconnect the list may arrive before the contact is sent again.
        if (expected === undefined || SessionID !== ovConst.SessionID) return;
        if (records.some(({ UIN }) => UIN === expected)) return;
        toast(text("contacts.notAdded", expected), "error");
      };
      root.SendCMDToServer([CMD.cs_get_contacts_list, ovConst.SessionID, check]);
    },
    openMenu(node, place) {
      const changes = canChange() ? editButtons().contextEntries() : [];
      if (node.IsGroup) openMenu(changes, place);
      else openPersonMenu({ uin: node.UIN ?? 0, name: node.DisplayName }, place, { last: changes });
    },
    footer: () => (canChange() ? html`<footer class="ov-contacts-foot">${editButtons().btnList()}</footer>` : nothing),
  });

  function change(code: ServerRequestCode, ...args: CommandArgument[]): void {
    root.SendCMDToServer([code, ovConst.SessionID, ...args]);
    tool.changed();
  }

  async function hasGroup(name: string): Promise<boolean> {
    const records = await askServer(root, [CMD.cs_get_contacts_list]);
    return records?.some(({ IsGroup, DisplayName }) => IsGroup && DisplayName === name) ?? true;
  }

  const editButtons = () =>
    ButtonsListWithContext<ContactNode>(
      [
        {
          name: "createGroup",
          type: "add",
          label: text("contacts.addGroup"),
          icon: "folder-o",
          editTitle: text("name"),
          confirm(name) {
            if (!name) return true;
            if (isDuplicateRequest("contacts", "group", name)) return;
            let isSent = false;
            sendReliably(root, async () => {
              // A retry must not create the group twice.
              if (isSent && (await hasGroup(name))) return;
              isSent = true;
              change(CMD.cs_add_personal_contact_group, name);
            });
            return;
          },
        },
        {
          name: "addContact",
          type: "add",
          label: text("contacts.addPerson"),
          icon: "user-plus",
          editTitle: text("contacts.chooseUin"),
          confirm(typed, selected) {
            const uin = Number.parseInt(typed, 10);
            if (Number.isNaN(uin)) return text("contacts.noUin");
            if (selected?.IsGroup) tool.tree?.toggle(selected, true);
            const group = (selected?.IsGroup ? selected.GroupID : selected?.ParentID) ?? 0;
            sendReliably(root, () => {
              added = uin;
              change(CMD.cs_add_new_contact, uin, group);
            });
            return;
          },
        },
        {
          name: "editGroup",
          type: "edit",
          label: text("contacts.rename"),
          icon: "pencil",
          showedInList: false,
          editTitle: text("name"),
          nameOf: ({ DisplayName }) => DisplayName,
          isAllowed: (node) => node?.IsGroup === true,
          confirm(name, group) {
            if (!name) return true;
            const id = group?.IsGroup && group.GroupID;
            // This also ends the duplicate check for new groups, since the old name may now be used for one.
            if (!id || isDuplicateRequest("contacts", "rename", id, name)) return;
            sendReliably(root, () => change(CMD.cs_rename_contacts_group, id, name));
            return;
          },
        },
        {
          name: "delItem",
          type: "del",
          label: text("delete"),
          icon: "trash-o",
          showedInList: false,
          title: text("contacts.askDelete"),
          nameOf: ({ DisplayName }) => DisplayName,
          confirm([{ id = 0 } = {}]) {
            if (isDuplicateRequest("contacts", "delete", id)) return;
            sendReliably(root, () => change(CMD.cs_delete_id_from_personal_contacts, id));
          },
        },
      ],
      () => (tool.tree?.selected ? [tool.tree.selected] : []),
    );

  root.registerRightsCheck("setRightsPersonalContacts", tool.refresh);
}
