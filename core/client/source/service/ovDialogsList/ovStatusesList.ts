import type { Numeric } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import { wholeNumber } from "./messageFields.ts";
import type { StateMap } from "./records.ts";

const { offline, online, away, dnd } = ovConst.states;

interface StateLists {
  Free?: string;
  Away?: string;
  DND?: string;
}

declare module "../../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers {
    /** Users by state, their numbers joined by ",". */
    [CMD.cs_get_online_users_states]: StateLists;
  }
}

/** Who is online. */
export class OVStatusesList {
  readonly #root: RootScope;
  #states = new Map<string, number>();

  constructor(root: RootScope) {
    this.#root = root;
  }

  /** Keeps the state, shows it at every icon of the user, and gives it as it is kept. */
  setUserState(uin: Numeric, state: unknown): number {
    const key = String(uin);
    const before = this.getUserState(key);
    // The robot never leaves.
    const now = key === String(ovConst.VerlaUIN) ? online : (wholeNumber(state) ?? before);
    this.#states.set(key, now);
    ovService.setStatusForUser(key, now);
    return now;
  }

  getUserState(uin: Numeric): number {
    return this.#states.get(String(uin)) ?? offline;
  }

  isOnline(uin: Numeric): boolean {
    return this.getUserState(uin) >= online;
  }

  getAllState(): StateMap {
    return Object.fromEntries(this.#states);
  }

  loadUserStatuses(loaded?: () => void): void {
    this.#root.SendCMDToServer([
      CMD.cs_get_online_users_states,
      ovConst.SessionID,
      ({ Free, Away, DND }) => {
        const gone = new Set(this.#states.keys());
        this.#states = new Map();
        const lists: [users: string | undefined, state: number][] = [
          [Free, online],
          [Away, away],
          [DND, dnd],
          [String(ovConst.VerlaUIN), online],
        ];
        for (const [users, state] of lists) {
          for (const uin of ovService.StringToArray(users, ",")) {
            this.setUserState(uin, state);
            gone.delete(uin);
          }
        }
        for (const uin of gone) ovService.setStatusForUser(uin, offline);
        this.#root.$broadcast("allUsersOnlineStatusesChanged", [this.getAllState()]);
        loaded?.();
      },
    ]);
  }
}
