import { crc32 } from "node:zlib";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { answer, type Call, type Commands, type Hub, need } from "./hub.ts";
import { changedPeople, lastChange, personOf } from "./people.ts";
import type { Store } from "./store.ts";

const { RS } = CMD;

/** An item of a contact tree. `ParentID` is 0 at the root, else the `GroupID` of the group that contains the item. */
interface Contact {
  /** Only in the common tree. Items of a personal tree have `id` instead. */
  ID?: number;
  id?: number;
  ParentID: number;
  IsGroup: boolean;
  GroupID?: number;
  GroupName?: string;
  DisplayName: string;
  UIN: number;
  State?: number;
  TeamLead?: boolean;
}

/**
 * Groups have IDs above this number. It is higher than all user numbers, which are the IDs of people in the common
 * tree.
 */
const FIRST_GROUP = 1_000_000_000;
const NO_UIN = -1;

/** Returns the common tree. Its groups are the departments, whose names are paths with "/" as the separator. */
function commonTree({ hub, store }: Pick<Call, "hub" | "store">): Contact[] {
  const groups = new Map<string, Contact>();
  const group = (path: string): number => {
    if (!path) return 0;
    const known = groups.get(path);
    if (known) return known.GroupID ?? 0;
    const cut = path.lastIndexOf("/");
    const parent = group(path.slice(0, Math.max(cut, 0)));
    const name = path.slice(cut + 1);
    const id = FIRST_GROUP + groups.size + 1;
    const record = {
      ID: id,
      ParentID: parent,
      IsGroup: true,
      GroupID: id,
      GroupName: name,
      DisplayName: name,
      UIN: NO_UIN,
    };
    groups.set(path, record);
    return id;
  };
  const sql = "SELECT uin, profile ->> 'WorkDept' AS dept FROM people ORDER BY dept";
  const departments = new Map(
    store.rows<{ uin: number; dept: string | null }>(sql).map(({ uin, dept }) => [uin, dept ?? ""]),
  );
  for (const path of departments.values()) group(path);
  const states = hub.states();
  const people = changedPeople(store, 0).map((person) => ({
    ID: person.UIN,
    ParentID: group(departments.get(person.UIN) ?? ""),
    IsGroup: false,
    DisplayName: person.DisplayName ?? "",
    UIN: person.UIN,
    State: states.get(person.UIN) ?? CMD.userStates.offline,
    TeamLead: person.TeamLead,
  }));
  return [...groups.values(), ...people.sort((a, b) => a.DisplayName.localeCompare(b.DisplayName))];
}

interface ContactRow {
  id: number;
  parent: number;
  uin: number | null;
  name: string;
}

/** Returns a person's own tree of groups and people. */
function personalTree({ hub, store, client }: Call): Contact[] {
  const sql = "SELECT id, parent, uin, name FROM contacts WHERE owner = ? ORDER BY uin IS NOT NULL, id";
  return store.rows<ContactRow>(sql, client.uin).map((row) => {
    const person = row.uin === null ? undefined : personOf(store, row.uin);
    return {
      id: row.id,
      ParentID: row.parent,
      ...(person
        ? {
            IsGroup: false,
            DisplayName: person.name,
            UIN: person.uin,
            State: hub.stateOf(person),
            TeamLead: person.lead === 1,
          }
        : { IsGroup: true, GroupID: row.id, GroupName: row.name, DisplayName: row.name, UIN: NO_UIN }),
    };
  });
}

/** Returns checksums by which a client knows whether to request its contact lists. 0 means that there is no list. */
export function contactSums(hub: Hub, uin: number): object {
  const own = hub.store.rows("SELECT id, parent, uin, name FROM contacts WHERE owner = ? ORDER BY id", uin);
  return {
    PublicContacts: crc32(`people ${lastChange(hub.store)}`),
    PersonalContacts: own.length ? crc32(JSON.stringify(own)) : 0,
  };
}

export function addGroup(store: Store, owner: number, name: string): number {
  return store.run("INSERT INTO contacts (owner, parent, name) VALUES (?, 0, ?)", owner, name).id;
}

export function addContact(store: Store, owner: number, group: number, uin: number): void {
  const existing = store.row("SELECT 1 FROM contacts WHERE id = ? AND owner = ? AND uin IS NULL", group, owner);
  if (!personOf(store, uin) || (group && !existing)) return;
  store.run("DELETE FROM contacts WHERE owner = ? AND parent = ? AND uin = ?", owner, group, uin);
  store.run("INSERT INTO contacts (owner, parent, uin, name) VALUES (?, ?, ?, '')", owner, group, uin);
}

/** Separates the fields of the ignore list, which is sent as one text. */
const SEPARATOR = "•";

interface Ignored {
  uin: number;
  kinds: string;
}

function changeIgnored({ store, client, data }: Call, change: (kinds: Set<string>, what: string) => void): void {
  const [owner, uin] = [client.uin, data.int("UIN")];
  const existing = store.row<Ignored>("SELECT uin, kinds FROM ignores WHERE owner = ? AND uin = ?", owner, uin);
  const kinds = new Set(existing?.kinds.split(",") ?? []);
  const what = data.text("What");
  if (!/^[a-z]+$/.test(what)) return;
  change(kinds, what);
  if (kinds.size) store.run("INSERT OR REPLACE INTO ignores VALUES (?, ?, ?)", owner, uin, [...kinds].join(","));
  else store.run("DELETE FROM ignores WHERE owner = ? AND uin = ?", owner, uin);
}

export const contactCommands: Commands = {
  [CMD.cs_get_common_contacts_list]: answer(CMD.sc_get_common_contacts_list, (call) => ({ Body: commonTree(call) })),
  [CMD.cs_get_contacts_list]: answer(CMD.sc_get_contacts_list, (call) => ({ Body: personalTree(call) })),

  [CMD.cs_add_personal_contact_group]: (call) => {
    need(call, RS.QContactsListChange);
    const name = call.data.text("Name").trim();
    if (name) addGroup(call.store, call.client.uin, name);
  },

  [CMD.cs_add_new_contact]: (call) => {
    need(call, RS.QContactsListChange);
    addContact(call.store, call.client.uin, call.data.int("GroupID"), call.data.int("UIN"));
  },

  [CMD.cs_move_personal_contact]: (call) => {
    need(call, RS.QContactsListChange);
    const { store, client, data } = call;
    store.run("DELETE FROM contacts WHERE owner = ? AND uin = ?", client.uin, data.int("UIN"));
    addContact(store, client.uin, data.int("GroupIDX"), data.int("UIN"));
  },

  [CMD.cs_delete_id_from_personal_contacts]: (call) => {
    need(call, RS.QContactsListChange);
    const id = call.data.int("ID");
    call.store.run("DELETE FROM contacts WHERE owner = ? AND (id = ? OR parent = ?)", call.client.uin, id, id || -1);
  },

  [CMD.cs_rename_contacts_group]: (call) => {
    need(call, RS.QContactsListChange);
    const { store, client, data } = call;
    const name = data.text("NewName").trim();
    const sql = "UPDATE contacts SET name = ? WHERE owner = ? AND id = ? AND uin IS NULL";
    if (name) store.run(sql, name, client.uin, data.int("GroupIDX"));
  },

  [CMD.cs_get_ignores_list]: answer(CMD.sc_ignores_list, ({ store, client }) => {
    const ignored = store.rows<Ignored>("SELECT uin, kinds FROM ignores WHERE owner = ? ORDER BY uin", client.uin);
    const fields = ignored.flatMap(({ uin, kinds }) => [uin, personOf(store, uin)?.name ?? "", kinds]);
    return { Data: [ignored.length, ...fields].join(SEPARATOR) };
  }),
  [CMD.cs_set_custom_ignore]: (call) => {
    need(call, RS.QAllowIgnores);
    changeIgnored(call, (kinds, what) => kinds.add(what));
  },
  [CMD.cs_del_custom_ignore]: (call) => changeIgnored(call, (kinds, what) => kinds.delete(what)),

  [CMD.cs_get_msgtemplates]: answer(CMD.sc_get_msgtemplates, ({ store, client }) => {
    const stored = store.row<{ texts: string }>("SELECT texts FROM templates WHERE owner = ?", client.uin);
    return JSON.parse(stored?.texts ?? "{}") as object;
  }),
  [CMD.cs_update_msgtemplates]: ({ store, client, data }) => {
    const names = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "Others"];
    const texts = Object.fromEntries(names.map((name) => [name, data.text(name)]));
    store.run("INSERT OR REPLACE INTO templates VALUES (?, ?)", client.uin, JSON.stringify(texts));
  },
};
