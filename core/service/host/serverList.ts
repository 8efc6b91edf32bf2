import type { ListId, Numeric, ServerEntry } from "../../client/modules/cmd/channelRecords.ts";
import { RandomHash } from "../crypto.ts";

/** Listed servers by list ID. The page uses these IDs; they change with each start. */
export type ServerList = Record<string, ServerEntry>;

let idxInc = 0;

const newListId = (): string => RandomHash(5) + idxInc++;

/** Returns the list ID of the server at this address. */
export const findIdx = (servers: ServerList, host: string, port: Numeric): string | undefined =>
  Object.values(servers).find(({ ServHost, Port }) => ServHost === host && String(Port) === String(port))?.ID;

/** Returns the list ID of the server at this address, or a new one if it isn't listed. */
export const listIdFor = (servers: ServerList, host: string, port: Numeric): string =>
  findIdx(servers, host, port) ?? newListId();

export const findSaved = (servers: ServerList, rowId: Numeric): ServerEntry | undefined =>
  Object.values(servers).find(({ ServerID }) => ServerID !== undefined && String(ServerID) === String(rowId));

/**
 * Returns the row ID of a listed server, the key for everything that is stored about it. Undefined if it isn't saved.
 */
export const getServerID = (servers: ServerList, listId: ListId): number | undefined =>
  listId && Object.hasOwn(servers, listId) ? servers[listId]?.ServerID : undefined;
