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
type LoadCommand = typeof CMD.ce_storage_get | typeof CMD.ce_statistics_get;

export class OvStorage {
  constructor(root: Pick<RootScope, "Storage">) {
    root.Storage = this;
  }

  /** Where a server or a user is left out, the current one is meant. */
  readonly COMMON = {
    /** The stored value; null when there is none, or no answer. */
    load: (server: ListId, uin: UserKey, name: string): Promise<unknown> => load(CMD.ce_storage_get, server, uin, name),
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
    save: (entries: Record<string, unknown>): Promise<void> =>
      askHost(CMD.ce_history_set_dialogs, ...owner(), ovConst.storageOpts.HISTORYDLG, entries),
    remove: (): Promise<void> => askHost(CMD.ce_history_remove_dialogs),
  };

  readonly statistics = {
    load: (server: ListId, uin: UserKey): Promise<unknown> => load(CMD.ce_statistics_get, server, uin, "statistics"),
    save: (server: ListId, uin: UserKey, counters: Record<string, unknown>): Promise<void> =>
      askHost(CMD.ce_statistics_save, ...owner(server, uin), "statistics", counters),
  };

  /** View options of the current user, as one record. */
  readonly options = {
    load: async (): Promise<Options> => ({ ...(await this.#loadOptions()) }),
    save: async (changes: Options): Promise<void> => {
      // The record is written whole, so what is stored must be known first.
      await this.#loadOptions();
      Object.assign(this.#options, changes);
      await askHost(CMD.ce_storage_save, ...owner(), ovConst.storageOpts.MAIN_OPTIONS, JSON.stringify(this.#options));
    },
  };
  #options: Options = {};

  async #loadOptions(): Promise<Options> {
    if (ovService.isObjectEmpty(this.#options)) {
      const stored = ovService.StringToObj((await this.COMMON.load("", "", ovConst.storageOpts.MAIN_OPTIONS)) ?? "");
      // Another save may have come first.
      if (ovService.isObject(stored)) this.#options = { ...stored, ...this.#options };
    }
    return this.#options;
  }

  /** Keeps the size of the main window for the next start; it belongs to no server and no user. */
  async saveWndSize(): Promise<void> {
    const size = await window.orvaneHost.invoke("getWindowWH");
    await askHost(CMD.ce_storage_save, "", "", "WindowSizes", size);
  }
}

function owner(server?: ListId, uin?: UserKey): [server: string, uin: number | string] {
  return [server || ovConst.ServerInfo.ID || "", uin || ovConst.UserInfo.UIN || ""];
}

/** An answer says which name it is for, so one that never comes harms no load of another name. */
const waiting: { name: string; finish(data: unknown): void }[] = [];

function load(command: LoadCommand, server: ListId, uin: UserKey, name: string): Promise<unknown> {
  return new Promise((resolve) => {
    const entry = {
      name,
      finish(data: unknown): void {
        clearTimeout(timer);
        waiting.splice(waiting.indexOf(entry), 1);
        resolve(data ?? null);
      },
    };
    const timer = setTimeout(entry.finish, loadTimeout, null);
    waiting.push(entry);
    askHost(command, ...owner(server, uin), name).then((answer) => {
      waiting.find((other) => other.name === answer.name)?.finish(answer.data);
    });
  });
}
