import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type {
  ContactGroup,
  ContactNode,
  ContactRecord,
  ContactUser,
} from "../../../modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { searchKey } from "../../ui/searchKey.ts";
import { unknownName } from "../../ui/unknownName.ts";

/** The directory hears of new names before the list does; whom it does not know keeps the name that came with the list. */
export function withKnownName(root: RootScope, record: ContactRecord): ContactRecord {
  if (record.UIN === undefined || record.UIN === -1) return record;
  const name = root.getDisplayName(record.UIN);
  return name && name !== unknownName && name !== record.DisplayName ? { ...record, DisplayName: name } : record;
}

/** Groups before people, each by name; people by number when the user wants them so. */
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
  /** As `searchKey` returns them, in any order. */
  words: readonly string[];
  /** Further leaves people out. */
  isShown: (user: ContactUser) => boolean;
}

export interface Filtered {
  /** What is left of each group that has something left, and of the whole tree under `undefined`. */
  left: Map<ContactGroup | undefined, ContactNode[]>;
  /** The groups that must be open for all finds to be seen. */
  open: ContactGroup[];
}

/** Leaves the people whose names hold all words, and everybody in groups whose names do. */
export function filterContacts(roots: readonly ContactNode[], { words, isShown }: Filter): Filtered {
  const left: Filtered["left"] = new Map();
  const open: ContactGroup[] = [];

  function sift(nodes: readonly ContactNode[], isGroupFound: boolean): { rows: ContactNode[]; isFound: boolean } {
    let isFound = false;
    const rows = nodes.filter((node) => {
      const name = searchKey(node.DisplayName);
      const isMatch = words.every((word) => name.includes(word));
      if (!node.IsGroup) {
        if (!isShown(node)) return false;
        isFound ||= isMatch;
        return isMatch || isGroupFound;
      }
      const inside = sift(node.data, isMatch || isGroupFound);
      if (!inside.rows.length) return false;
      left.set(node, inside.rows);
      if (inside.isFound) open.push(node);
      isFound ||= isMatch || inside.isFound;
      return true;
    });
    return { rows, isFound };
  }

  left.set(undefined, sift(roots, false).rows);
  return { left, open };
}
