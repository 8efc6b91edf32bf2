/**
 * The list of chat servers, and the current server, to which the next login connects. The host fills the list at the
 * start; the login screen and the server manager edit it.
 */
import { ovConst, type ServerInfo } from "../../source/service/ovConst.ts";
import type { ServerEntry } from "../cmd/channelRecords.ts";
import { CMD } from "../cmd/cmd.ts";
import { tellHost } from "../ovtools/other/askHost.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

declare module "../ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** The server list, by list ID. */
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

  /**
   * Adds an entry, or updates the existing one with the same ID. Returns the listed entry, or false if `entry` has no
   * ID.
   */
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

  /** Selects the server for the next login. An unknown or missing ID clears the selection. */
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

  /** Returns copies of all entries, each transformed by `change`. Falsy results are left out. */
  mapServers(): ServerEntry[];
  mapServers<T>(change: (entry: ServerEntry) => T): Exclude<T, null | undefined | false>[];
  mapServers(change: (entry: ServerEntry) => unknown = (entry) => entry): unknown[] {
    return Object.values(this.#servers)
      .map((entry) => change({ ...entry }))
      .filter(Boolean);
  }

  /** Returns the list ID of a saved server, given its database row. */
  getServerIdByServID(row: number | string | null | undefined): string | null {
    // Servers that were only found on the network have no row either, and must not match.
    if (row === undefined || row === null) return null;
    const entry = Object.values(this.#servers).find(({ ServerID }) => String(ServerID) === String(row));
    return entry?.ID ?? null;
  }

  /** Saves the login of this session for the next start, or removes the saved one if the user doesn't want that. */
  saveLogin(): void {
    const { pwd, rm, servPwd } = ovConst.LoginInfo;
    if (rm) this.setAutoConnectInfo(pwd, true, servPwd);
    else this.setAutoConnectInfo("", false, "");
  }

  /** Saves the current login for the next start. ("", false, "") removes the saved login. */
  setAutoConnectInfo(password: string, remember: boolean, serverPassword: string): void {
    const { UserInfo, LoginInfo } = ovConst;
    tellHost(CMD.ce_save_autoconnect_server, password, remember, serverPassword, UserInfo.UIN, LoginInfo.login);
  }
}
