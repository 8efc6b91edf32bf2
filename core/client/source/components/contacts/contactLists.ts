import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type {
  ContactGroup,
  ContactNode,
  ContactRecord,
  ContactUser,
} from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { findNamed, searchKey } from "../../ui/searchKey.ts";
import { unknownName } from "../../ui/unknownName.ts";

/**
 * Returns the record with the name from the user directory, which learns of new names before the list does. Users who
 * aren't in the directory keep the name of the list.
 */
export function withKnownName(root: RootScope, record: ContactRecord): ContactRecord {
  if (record.UIN === undefined || record.UIN === -1) return record;
  const name = root.getDisplayName(record.UIN);
  return name && name !== unknownName && name !== record.DisplayName ? { ...record, DisplayName: name } : record;
}

/** Sorts groups before people, each by name. People can be sorted by number instead. */
export function sortContacts(nodes: ContactNode[], byNumber: boolean): void {
  const { sortAB } = ovService;
  nodes.sort((a, b) => {
    if (!a.IsGroup !== !b.IsGroup) return a.IsGroup ? -1 : 1;
    if (byNumber && !a.IsGroup && !b.IsGroup) return sortAB(a.UIN ?? 0, b.UIN ?? 0);
    return sortAB(a.DisplayName, b.DisplayName);
  });
  for (const node of nodes) if (node.IsGroup) sortContacts(node.data, byNumber);
}

interface Filter {
  /** Search words as `searchKey` returns them, in any order. */
  words: readonly string[];
  /** Hides further people. */
  isShown: (user: ContactUser) => boolean;
}

export interface Filtered {
  /** The remaining entries of each group that isn't empty, and of the whole tree under `undefined`. */
  left: Map<ContactGroup | undefined, ContactNode[]>;
  /** The groups that have to be open so that all results are visible. */
  open: ContactGroup[];
}

/**
 * Returns the index of the first person with that name, as others may only be listed because of their groups. If there
 * is none, returns that of the first person.
 */
export function indexOfNamed(people: readonly (ContactUser | undefined)[], text: string): number {
  const [named] = findNamed(
    people.flatMap((user) => user ?? []),
    text,
    ({ DisplayName }) => DisplayName,
  );
  return people.findIndex((user) => user && (!named || user === named));
}

/** Keeps the people whose names contain all words, and everyone in groups whose names do. */
export function filterContacts(roots: readonly ContactNode[], { words, isShown }: Filter): Filtered {
  const left: Filtered["left"] = new Map();
  const open: ContactGroup[] = [];

  function filterNodes(
    nodes: readonly ContactNode[],
    isGroupFound: boolean,
  ): { rows: ContactNode[]; isFound: boolean } {
    let isFound = false;
    const rows = nodes.filter((node) => {
      const name = searchKey(node.DisplayName);
      const isMatch = words.every((word) => name.includes(word));
      if (!node.IsGroup) {
        if (!isShown(node)) return false;
        isFound ||= isMatch;
        return isMatch || isGroupFound;
      }
      const inside = filterNodes(node.data, isMatch || isGroupFound);
      if (!inside.rows.length) return false;
      left.set(node, inside.rows);
      if (inside.isFound) open.push(node);
      isFound ||= isMatch || inside.isFound;
      return true;
    });
    return { rows, isFound };
  }

  left.set(undefined, filterNodes(roots, false).rows);
  return { left, open };
}
