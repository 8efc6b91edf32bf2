/**
 * The list of chat servers and the choice of the current one, whose address is what the next login uses. The host fills
 * the list at the start; the login screen and the server manager change it.
 */
import { ovConst, type ServerInfo } from "../../source/service/ovConst.ts";
import type { ServerEntry } from "../cmd/channelRecords.ts";
import { CMD } from "../cmd/cmd.ts";
import { tellHost } from "../ovtools/other/askHost.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

declare module "../ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** The server list itself, by list id. */
    acConfig: { serversInfo: Record<string, ServerEntry> };
  }
}

export class CtrlServersManager {
  readonly #servers: Record<string, ServerEntry> = {};

  constructor(root: Pick<RootScope, "acConfig">) {
    root.acConfig = { serversInfo: this.#servers };
  }

  getServerInfoByID(id: string): ServerEntry | null {
    const entry = this.#servers[id];
    return entry ? { ...entry } : null;
  }

  /** Adds an entry, or takes over what a known one brings; answers the listed entry, or false for none at all. */
  addServerInfo(entry: ServerEntry): ServerEntry | false {
    if (!ovService.isObject(entry) || !entry.ID) {
      console.error(`addServerInfo incorrect data: ${ovService.ObjToString(entry)}`);
      return false;
    }
    const known = this.#servers[entry.ID];
    if (known) return Object.assign(known, entry);
    this.#servers[entry.ID] = entry;
    return entry;
  }

  /** Without a listed id there is no current server. */
  setCurrentServerByID(id: string | null | undefined): ServerEntry | undefined {
    const entry = id ? this.#servers[id] : undefined;
    Object.assign(ovConst.ServerInfo, {
      Port: entry?.Port ?? null,
      Host: entry?.ServHost ?? null,
      AltPort: entry?.AltPort ?? null,
      AltHost: entry?.AltHost ?? null,
      ID: entry?.ID ?? null,
      IPv6: !!entry && ovService.isValidIpAddressV6(entry.ServHost),
      Secured: entry?.Secured ?? false,
    } satisfies ServerInfo);
    return entry && { ...entry };
  }

  removeServerByID(id: string): void {
    if (id in this.#servers) delete this.#servers[id];
    else console.error(`removeServerByID, unknown id: ${id}`);
  }

  /** Copies of the entries, each passed through the function when there is one; false values are left out. */
  mapServers(): ServerEntry[];
  mapServers<T>(change: (entry: ServerEntry) => T): Exclude<T, null | undefined | false>[];
  mapServers(change: (entry: ServerEntry) => unknown = (entry) => entry): unknown[] {
    return Object.values(this.#servers)
      .map((entry) => change({ ...entry }))
      .filter(Boolean);
  }

  /** The list id of the server with this row in the profile. */
  getServerIdByServID(row: number | string | null | undefined): string | null {
    // Servers that were only found on the network have no row, and no row must not find them.
    if (row === undefined || row === null) return null;
    const entry = Object.values(this.#servers).find(({ ServerID }) => String(ServerID) === String(row));
    return entry?.ID ?? null;
  }

  /** Keeps the login for the next start; ("", false, "") forgets it. */
  setAutoConnectInfo(password: string, remember: boolean, serverPassword: string): void {
    const { UserInfo, LoginInfo } = ovConst;
    tellHost(CMD.ce_save_autoconnect_server, password, remember, serverPassword, UserInfo.UIN, LoginInfo.login);
  }
}
