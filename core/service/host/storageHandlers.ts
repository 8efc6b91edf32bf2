import type { ListId, Numeric, UserKey } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { atomic, DbWork } from "../DbWork.ts";
import { error, warn } from "../quorlConsole.ts";
import { formatDate, isObject, StringToObj } from "../text.ts";
import type { HostContext, HostHandlers } from "./handlers.ts";
import { findIdx, getServerID } from "./serverList.ts";

/** The current session's user and server address. */
export interface LiveLogin {
  uin: Numeric;
  host: string;
  port: Numeric;
}

/**
 * Stores the page's data by server and user: values, profiles, statistics and the list of dialogs. For a server that
 * isn't saved there is no key, so its data is silently dropped.
 */
export function storageHandlers({ settings, servers }: HostContext, liveLogin: () => LiveLogin | undefined) {
  const { userStorage, profiles, statistics, dialogsHistory } = DbWork.do;
  const rowOf = (server: ListId): number | undefined => getServerID(servers, server);
  const rowOrNone = (server: ListId): number | undefined => (server ? rowOf(server) : noServer);

  const dialogsKey = (): LoginKey => loginKey({ settings, servers }, liveLogin());
  const recentOf = (key: LoginKey) => record(userStorage.get(...key, recentDialogs)?.value);
  const earlierOf = (key: LoginKey) => record(dialogsHistory.get(...key)?.history);

  return {
    [CMD.ce_storage_get]: (server, uin, name) => {
      const key = [rowOrNone(server), userOrNone(uin), name] as const;
      return parse(userStorage.get(...key)?.value, () => userStorage.remove(...key));
    },
    [CMD.ce_storage_save]: (server, uin, ...pairs) => {
      const row = rowOrNone(server);
      if (!row) return;
      atomic(() => {
        for (let at = 0; at < pairs.length; at += 2) {
          const [name, value] = pairs.slice(at, at + 2) as [string, unknown];
          if (value === "") userStorage.remove(row, userOrNone(uin), name);
          else userStorage.set([row, userOrNone(uin), name], { value: JSON.stringify(value) });
        }
      });
    },
    [CMD.ce_storage_remove]: (server, uin, name) => userStorage.remove(rowOrNone(server), userOrNone(uin), name),
    // The page clears its browser storage. Data in the profile is meant to stay.
    [CMD.ce_clear_local_storage]: () => {},

    [CMD.ce_profile_get]: (server, uin) => {
      const key = [rowOf(server), userOrNone(uin)] as const;
      const stored = profiles.get(...key);
      const profile = parse(stored?.profile, () => profiles.remove(...key));
      return { profile, change_id: profile === null ? null : (stored?.change_id ?? null) };
    },
    [CMD.ce_profile_save]: (server, uin, change_id, profile) => {
      const row = rowOf(server);
      if (row) profiles.set([row, userOrNone(uin)], { change_id, profile: JSON.stringify(profile) });
    },
    [CMD.ce_profile_remove]: (server, uin) => profiles.remove(rowOf(server), uin ?? noUser),

    [CMD.ce_statistics_get]: (server, uin) => {
      const key = [rowOf(server), uin] as const;
      return parse(statistics.get(...key)?.stat, () => statistics.remove(...key));
    },
    [CMD.ce_statistics_save]: (server, uin, counters) => {
      const row = rowOf(server);
      const last_update = counters.last_update ?? formatDate(new Date(), "yyyy-mm-dd hh:nn:ss");
      if (row) statistics.set([row, uin], { stat: JSON.stringify({ ...counters, last_update }) });
    },

    [CMD.ce_history_get_dialogs]: () => {
      const key = dialogsKey();
      const dialogs = { ...earlierOf(key), ...recentOf(key) };
      return Object.keys(dialogs).length ? JSON.stringify(dialogs) : "";
    },
    [CMD.ce_history_set_dialogs]: (sent) => {
      const entries = StringToObj(sent);
      if (!entries) throw new Error("The page sent a list of dialogs that is no record");
      const key = dialogsKey();
      if (!key[0] || !key[1]) return warn("The list of dialogs is not kept: its server is not saved yet");
      const recent = { ...recentOf(key), ...entries };
      if (Object.keys(recent).length <= maxRecentDialogs) {
        userStorage.set([...key, recentDialogs], { value: JSON.stringify(recent) });
        return;
      }
      atomic(() => {
        dialogsHistory.set(key, { history: JSON.stringify({ ...earlierOf(key), ...recent }) });
        userStorage.remove(...key, recentDialogs);
      });
    },
    [CMD.ce_history_remove_dialogs]: () => {
      const key = dialogsKey();
      atomic(() => {
        dialogsHistory.remove(...key);
        userStorage.remove(...key, recentDialogs);
      });
    },
  } satisfies HostHandlers;
}

/**
 * The full list of dialogs may have thousands of entries, and every message changes one. Changed entries are therefore
 * stored separately and merged into the full list when there are more than this.
 */
const maxRecentDialogs = 50;
const recentDialogs = "recentDialogs";

/** The key for data that belongs to a user on a server. */
export type LoginKey = [server: UserKey, uin: UserKey];

/** Returns the key of the current login. The page's settings may still contain the previous user and server. */
export function loginKey(
  { settings, servers }: Pick<HostContext, "settings" | "servers">,
  login: LiveLogin | undefined,
): LoginKey {
  if (!login) return [settings.client_settings.ServID, settings.uin];
  return [getServerID(servers, findIdx(servers, login.host, login.port)), login.uin];
}

/** Keys for data without a server or without a user. */
const noServer = -1;
const noUser = -1;

const userOrNone = (uin: UserKey): Numeric => (!uin || Number(uin) === 0 ? noUser : uin);

function record(text: string | undefined): Record<string, unknown> {
  const stored = parse(text);
  return isObject(stored) ? stored : {};
}

/** Returns the stored value, or null if there is none or it is damaged. Calls `discard` for a damaged one. */
function parse(text: string | null | undefined, discard?: () => void): unknown {
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    error("A stored value is damaged and counts as missing");
    discard?.();
    return null;
  }
}
