import type { ListId, Numeric, ServerEntry } from "../../client/modules/cmd/channelRecords.ts";
import { RandomHash } from "../crypto.ts";

/** Listed servers by list id: the page's name of a server, which is another one in each run. */
export type ServerList = Record<string, ServerEntry>;

let idxInc = 0;

const newListId = (): string => RandomHash(5) + idxInc++;

/** The list id of the server at this address. */
export const findIdx = (servers: ServerList, host: string, port: Numeric): string | undefined =>
  Object.values(servers).find(({ ServHost, Port }) => ServHost === host && String(Port) === String(port))?.ID;

/** The list id of the server at this address, a new one for a server that is not listed yet. */
export const listIdFor = (servers: ServerList, host: string, port: Numeric): string =>
  findIdx(servers, host, port) ?? newListId();

export const findSaved = (servers: ServerList, rowId: Numeric): ServerEntry | undefined =>
  Object.values(servers).find(({ ServerID }) => ServerID !== undefined && String(ServerID) === String(rowId));

/** The row of a listed server, by which the profile keeps what belongs to the server; nothing for one that isn't saved. */
export const getServerID = (servers: ServerList, listId: ListId): number | undefined =>
  listId && Object.hasOwn(servers, listId) ? servers[listId]?.ServerID : undefined;
