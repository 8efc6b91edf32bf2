/** Builds the tree of contacts from the flat list that the server sends. */
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    convertDataToTree: typeof convertDataToTree;
  }
}

/** A group or a user. `ParentID` is 0 at the root, -1 for hidden items, otherwise the `GroupID` of the parent. */
export interface ContactRecord {
  ID?: number;
  id?: number;
  ParentID: number;
  DisplayName?: string;

  IsGroup?: boolean;
  GroupName?: string;
  GroupID?: number;

  UIN?: number;
  State?: number;
  onlineState?: number;
  TeamLead?: boolean;
}

export interface ContactGroup {
  id: number | undefined;
  DisplayName: string;
  ParentID: number;
  GroupID: number | undefined;
  IsGroup: true;
  folder: true;
  data: ContactNode[];
}

export interface ContactUser {
  id: number | undefined;
  DisplayName: string;
  ParentID: number;
  UIN: number | undefined;
  State: number | undefined;
  onlineState: number | undefined;
  TeamLead: boolean | undefined;
  IsGroup?: never;
}

export type ContactNode = ContactGroup | ContactUser;

/**
 * Returns the roots of the tree. Users may come before their group in the list. Items whose group is missing are left
 * out, and so is the current user without `includeSelf`.
 */
function convertDataToTree(records: readonly ContactRecord[], includeSelf = false): ContactNode[] {
  const roots: ContactNode[] = [];
  const nodes = records.map(contactNode);
  const groups = new Map<number | undefined, ContactGroup>();
  for (const node of nodes) {
    if (node.IsGroup && !groups.has(node.GroupID)) groups.set(node.GroupID, node);
  }
  for (const node of nodes) {
    if (!node.IsGroup && !includeSelf && ovService.IM(node.UIN)) continue;
    if (node.ParentID === 0) roots.push(node);
    else if (node.ParentID !== -1) groups.get(node.ParentID)?.data.push(node);
  }
  return roots;
}

function contactNode(record: ContactRecord): ContactNode {
  const { ParentID, GroupID, UIN, State, onlineState, TeamLead, DisplayName = "" } = record;
  const id = record.ID ?? record.id;
  if (record.IsGroup) {
    const name = record.GroupName || DisplayName;
    return { id, DisplayName: name, ParentID, GroupID, IsGroup: true, folder: true, data: [] };
  }
  return { id, DisplayName, ParentID, UIN, State, onlineState, TeamLead };
}

registerOvServiceModule("ovServiceChatTools", () => ({ convertDataToTree }), { project: ["chat", "support"] });
