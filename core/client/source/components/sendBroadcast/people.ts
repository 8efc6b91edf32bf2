import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ContactNode } from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { nameOrNumber } from "../../ui/unknownName.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { withKnownName } from "../contacts/contactLists.ts";
import type { Recipients, Source } from "./recipients.ts";

type OnPeople = (nodes: ContactNode[]) => void;

/**
 * A list that arrives within this time is shown at once: the user has just clicked to open it, and isn't about to click
 * a row that it moves.
 */
const immediateLoadMs = 300;

/**
 * Offers as recipients all users, those who are online, the contacts and the people of the open dialog. `preselected`
 * are chosen from the start.
 */
export function loadPeople(root: RootScope, recipients: Recipients, preselected: readonly number[] = []): void {
  const sources: Source[] = [];
  recipients.chosen.clear();
  for (const uin of preselected) recipients.chosen.add(uin);
  const { PublicContacts, PersonalContacts } = ovConst.contactsCaches;
  const users = (listType: number) => (onPeople: OnPeople) =>
    root.SendCMDToServer([
      CMD.cs_get_users_list,
      ovConst.SessionID,
      ...[listType, 1, "", -1],
      (found) => onPeople(people(found.map(({ UIN, Nick, DisplayName }) => [UIN, Nick || DisplayName || String(UIN)]))),
    ]);
  source("broadcast.allOnline", users(1));
  source("broadcast.allRegistered", users(2));
  const tree =
    (code: typeof CMD.cs_get_common_contacts_list | typeof CMD.cs_get_contacts_list) => (onPeople: OnPeople) =>
      root.SendCMDToServer([
        code,
        ovConst.SessionID,
        (records) => onPeople(ovService.convertDataToTree(records.map((record) => withKnownName(root, record)))),
      ]);
  source("broadcast.commonContacts", tree(CMD.cs_get_common_contacts_list), PublicContacts !== 0);
  source("broadcast.personalContacts", tree(CMD.cs_get_contacts_list), PersonalContacts !== 0);
  addOpenDialog();
  recipients.sources = sources;

  function source(label: TextKey, load: (onPeople: OnPeople) => void, isSearched = false): void {
    const onPeople = (nodes: ContactNode[]) => {
      entry.nodes = nodes;
      // A list that was refused, or lost with the connection, is requested again.
      if (nodes.length) delete entry.load;
      recipients.refresh();
    };
    const ask = () => {
      const requestedAt = performance.now();
      load((nodes) =>
        performance.now() - requestedAt < immediateLoadMs ? onPeople(nodes) : whenPointerIdle(() => onPeople(nodes)),
      );
    };
    const entry: Source = { name: text(label), nodes: [], isSearched, load: ask };
    sources.push(entry);
  }

  /**
   * Offers the people of the open dialog, but doesn't choose them, as they would be out of view when the user chooses
   * others. Preselected people are listed with them, and stay in view.
   */
  function addOpenDialog(): void {
    const dialog = readDialogId(root.lastDialog());
    const uins = preselected.map((uin): [uin: number, name: string] => [
      uin,
      nameOrNumber(root.getDisplayName(uin), uin),
    ]);
    if (dialog?.type === "UIN") uins.push([Number(dialog.id), root.getDisplayName(Number(dialog.id))]);
    else if (dialog) {
      root.$broadcast("getConfUsersList", [
        dialog.id,
        (members) => uins.push(...members.map(({ UIN, DisplayName }) => [UIN, DisplayName] as [number, string])),
      ]);
    }
    const others = [...new Map(uins)].filter(([uin]) => uin > 0 && !ovService.IM(uin));
    if (!others.length) return;
    const name = text("broadcast.currentList");
    sources.push({ name, nodes: people(others) });
    recipients.open(name);
  }
}

const people = (found: readonly (readonly [uin: number, name: string])[]): ContactNode[] =>
  found
    .filter(([uin]) => !ovService.IM(uin))
    .map(([UIN, DisplayName]) => ({
      id: UIN,
      UIN,
      DisplayName,
      ParentID: 0,
      State: undefined,
      onlineState: undefined,
      TeamLead: false,
    }))
    .sort((a, b) => ovService.sortAB(a.DisplayName, b.DisplayName));
