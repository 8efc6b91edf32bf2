/**
 * Stores small values in the profile, such as view settings, cached lists and drafts. The key consists of server, user
 * and name.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { ListId, UserKey } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import { askHost, within } from "./askHost.ts";
import type { RootScope } from "./ovComponents.ts";

declare module "./ovComponents.ts" {
  interface RootMembers {
    Storage: OvStorage;
  }
}

/** Limits how long a view waits for the host. */
const loadTimeoutMs = 15_000;

type Options = Record<string, unknown>;

export class OvStorage {
  constructor(root: Pick<RootScope, "Storage">) {
    root.Storage = this;
  }

  /** Without a server or user, the current one is used. */
  readonly COMMON = {
    /** Resolves with null if there is no value, or if the host doesn't answer. */
    load: async (server: ListId, uin: UserKey, name: string): Promise<unknown> =>
      (await within(loadTimeoutMs, askHost(CMD.ce_storage_get, ...owner(server, uin), name))) ?? null,
    /**
     * Reads a value of the current user without a timeout. Rejects if the host fails, so that null always means "no
     * value".
     */
    read: (name: string): Promise<unknown> => askHost(CMD.ce_storage_get, ...owner(), name),
    /** Replaces the stored value. An empty value removes it. */
    save: (server: ListId, uin: UserKey, name: string, value: unknown): Promise<void> =>
      value ? askHost(CMD.ce_storage_save, ...owner(server, uin), name, value) : this.COMMON.remove(server, uin, name),
    remove: (server: ListId, uin: UserKey, name: string): Promise<void> =>
      askHost(CMD.ce_storage_remove, ...owner(server, uin), name),
    /** Stores several values of the current user in one transaction. Empty texts remove the value. */
    saveTogether: (values: Record<string, unknown>): Promise<void> => {
      const [first, ...more] = Object.entries(values);
      return first ? askHost(CMD.ce_storage_save, ...owner(), ...first, ...more.flat()) : Promise.resolve();
    },
  };

  /** The list of dialogs with history, for the current server and user. */
  readonly historyDialogs = {
    /** Resolves with the stored list as JSON, or with an empty text. */
    load: async (): Promise<string> => (await within(loadTimeoutMs, askHost(CMD.ce_history_get_dialogs))) ?? "",
    /** Adds entries to the stored list. */
    save: (entries: Record<string, unknown>): Promise<void> => askHost(CMD.ce_history_set_dialogs, entries),
    remove: (): Promise<void> => askHost(CMD.ce_history_remove_dialogs),
  };

  readonly statistics = {
    load: (server: ListId, uin: UserKey): Promise<unknown> =>
      within(loadTimeoutMs, askHost(CMD.ce_statistics_get, ...owner(server, uin))),
    save: (server: ListId, uin: UserKey, counters: Record<string, unknown>): Promise<void> =>
      askHost(CMD.ce_statistics_save, ...owner(server, uin), counters),
  };

  /** The current user's view options, stored as one record. */
  readonly options = {
    load: async (): Promise<Options> => ({ ...(await within(loadTimeoutMs, this.#loadOptions())) }),
    save: async (changes: Options): Promise<void> => {
      // All options are written together, so the stored ones must be loaded first.
      await this.#loadOptions();
      Object.assign(this.#options, changes);
      await askHost(CMD.ce_storage_save, ...owner(), ovConst.storageOpts.MAIN_OPTIONS, JSON.stringify(this.#options));
    },
  };
  #options: Options = {};

  async #loadOptions(): Promise<Options> {
    if (ovService.isObjectEmpty(this.#options)) {
      const text = await askHost(CMD.ce_storage_get, ...owner(), ovConst.storageOpts.MAIN_OPTIONS);
      const stored = ovService.StringToObj(text ?? "");
      // Options saved while loading take precedence.
      if (ovService.isObject(stored)) this.#options = { ...stored, ...this.#options };
    }
    return this.#options;
  }

  /** Stores the size of the main window for the next start, independent of server and user. */
  async saveWndSize(): Promise<void> {
    const size = await orvaneHost.invoke("getWindowWH");
    await askHost(CMD.ce_storage_save, "", "", "WindowSizes", size);
  }
}

/**
 * Identifies the current user across all servers, even if a server moves or another one gets its address. Servers
 * without an ID are told apart by their address.
 */
export const userKey = (): string =>
  ovConst.UserInfo.ServID ? `${ovConst.UserInfo.ServID} ${ovConst.UserInfo.UIN}` : addressKey();

/** The key that earlier versions used for all servers. */
export function addressKey(): string {
  const { ServerInfo, UserInfo } = ovConst;
  return `${ServerInfo.Host}:${ServerInfo.Port} ${UserInfo.UIN}`;
}

function owner(server?: ListId, uin?: UserKey): [server: string, uin: number | string] {
  return [server || ovConst.ServerInfo.ID || "", uin || ovConst.UserInfo.UIN || ""];
}
