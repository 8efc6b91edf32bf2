/** The tree of contacts from the flat records that the server sends. */
import type { Numeric } from "../../cmd/channelRecords.ts";
import { name } from "../other/fields.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    convertDataToTree: typeof convertDataToTree;
  }
}

/** A group or a user. The parent is 0 at the root, -1 for what is not shown, else the `GroupID` of a group. */
export interface ContactRecord {
  ID?: Numeric;
  id?: Numeric;
  ParentID: Numeric;
  DisplayName?: string;

  IsGroup?: unknown;
  GroupName?: string;
  GroupID?: Numeric;

  UIN?: Numeric;
  State?: Numeric;
  onlineState?: number;
  TeamLead?: unknown;
}

export interface ContactGroup {
  id: Numeric | undefined;
  DisplayName: string;
  ParentID: Numeric;
  GroupID: Numeric | undefined;
  IsGroup: true;
  folder: true;
  data: ContactNode[];
}

export interface ContactUser {
  id: Numeric | undefined;
  DisplayName: string;
  ParentID: Numeric;
  UIN: Numeric | undefined;
  State: Numeric | undefined;
  onlineState: number | undefined;
  TeamLead: unknown;
  IsGroup?: never;
}

export type ContactNode = ContactGroup | ContactUser;

/**
 * Gives the roots of the tree. A user may stand before its group in the records. What belongs to a group that is not
 * there is left out, and so is the own user unless asked for.
 */
function convertDataToTree(records: readonly ContactRecord[], includeSelf = false): ContactNode[] {
  const roots: ContactNode[] = [];
  const nodes = records.map(contactNode);
  const groups = new Map<string, ContactGroup>();
  for (const node of nodes) {
    if (node.IsGroup && !groups.has(String(node.GroupID))) groups.set(String(node.GroupID), node);
  }
  for (const node of nodes) {
    if (!node.IsGroup && !includeSelf && ovService.IM(node.UIN)) continue;
    if (Number(node.ParentID) === 0) roots.push(node);
    else if (Number(node.ParentID) !== -1) groups.get(String(node.ParentID))?.data.push(node);
  }
  return roots;
}

function contactNode(record: ContactRecord): ContactNode {
  const { ParentID, GroupID, UIN, State, onlineState, TeamLead } = record;
  const id = record.ID ?? record.id;
  if (ovService.convertIntToBool(record.IsGroup)) {
    const DisplayName = name(record.GroupName) || name(record.DisplayName);
    return { id, DisplayName, ParentID, GroupID, IsGroup: true, folder: true, data: [] };
  }
  return { id, DisplayName: name(record.DisplayName), ParentID, UIN, State, onlineState, TeamLead };
}

registerOvServiceModule("ovServiceChatTools", () => ({ convertDataToTree }), { project: ["chat", "support"] });
