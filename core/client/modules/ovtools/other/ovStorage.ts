/**
 * Small named values that outlive the page: view settings, cached lists, drafts, counters. They lie in the host's
 * profile, each under a server of the list, a user and a name.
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

/** A host that doesn't answer must not keep a view waiting. */
const loadTimeout = 15_000;

type Options = Record<string, unknown>;

export class OvStorage {
  constructor(root: Pick<RootScope, "Storage">) {
    root.Storage = this;
  }

  /** Where a server or a user is left out, the current one is meant. */
  readonly COMMON = {
    /** The stored value; null when there is none, or no answer. */
    load: async (server: ListId, uin: UserKey, name: string): Promise<unknown> =>
      (await within(loadTimeout, askHost(CMD.ce_storage_get, ...owner(server, uin), name))) ?? null,
    /** The stored value of the current user, however long it takes. Fails when the host can't tell: null means none. */
    read: (name: string): Promise<unknown> => askHost(CMD.ce_storage_get, ...owner(), name),
    /** Puts the value in place of the earlier one. An empty value removes it. */
    save: (server: ListId, uin: UserKey, name: string, value: unknown): Promise<void> =>
      value ? askHost(CMD.ce_storage_save, ...owner(server, uin), name, value) : this.COMMON.remove(server, uin, name),
    remove: (server: ListId, uin: UserKey, name: string): Promise<void> =>
      askHost(CMD.ce_storage_remove, ...owner(server, uin), name),
    /** Stores several values of the current user at once: all of them or none. An empty text removes its value. */
    saveTogether: (values: Record<string, unknown>): Promise<void> => {
      const [first, ...more] = Object.entries(values);
      return first ? askHost(CMD.ce_storage_save, ...owner(), ...first, ...more.flat()) : Promise.resolve();
    },
  };

  /** The list of dialogs with history, always of the current server and user. */
  readonly historyDialogs = {
    /** The stored list as JSON text, or the empty text. */
    load: async (): Promise<string> => (await within(loadTimeout, askHost(CMD.ce_history_get_dialogs))) ?? "",
    /** Adds to the stored list. */
    save: (entries: Record<string, unknown>): Promise<void> => askHost(CMD.ce_history_set_dialogs, entries),
    remove: (): Promise<void> => askHost(CMD.ce_history_remove_dialogs),
  };

  readonly statistics = {
    load: (server: ListId, uin: UserKey): Promise<unknown> =>
      within(loadTimeout, askHost(CMD.ce_statistics_get, ...owner(server, uin))),
    save: (server: ListId, uin: UserKey, counters: Record<string, unknown>): Promise<void> =>
      askHost(CMD.ce_statistics_save, ...owner(server, uin), counters),
  };

  /** View options of the current user, as one record. */
  readonly options = {
    load: async (): Promise<Options> => ({ ...(await within(loadTimeout, this.#loadOptions())) }),
    save: async (changes: Options): Promise<void> => {
      // The record is written whole, so nothing is saved before it is known what is stored.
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
      // Another save may have come first.
      if (ovService.isObject(stored)) this.#options = { ...stored, ...this.#options };
    }
    return this.#options;
  }

  /** Keeps the size of the main window for the next start; it belongs to no server and no user. */
  async saveWndSize(): Promise<void> {
    const size = await orvaneHost.invoke("getWindowWH");
    await askHost(CMD.ce_storage_save, "", "", "WindowSizes", size);
  }
}

/** The present user, among those of all servers. */
export function userKey(): string {
  const { ServerInfo, UserInfo } = ovConst;
  return `${ServerInfo.Host}:${ServerInfo.Port} ${UserInfo.UIN}`;
}

function owner(server?: ListId, uin?: UserKey): [server: string, uin: number | string] {
  return [server || ovConst.ServerInfo.ID || "", uin || ovConst.UserInfo.UIN || ""];
}
