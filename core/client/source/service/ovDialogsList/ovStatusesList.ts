import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { ovConst } from "../ovConst.ts";
import type { StateMap } from "./records.ts";

const { offline, online, away, dnd } = ovConst.states;

/** The online state of all users. */
export class OVStatusesList {
  readonly #root: RootScope;
  readonly #states = new Map<number, number>();

  constructor(root: RootScope) {
    this.#root = root;
  }

  /** Stores the state, schedules an update of the user's icons, and returns the stored state. */
  setUserState(uin: number, state: number): number {
    // The robot is always online.
    const now = uin === ovConst.VerlaUIN ? online : state;
    this.#states.set(uin, now);
    this.#showIcons();
    return now;
  }

  /** Updates the icons once for all changes of a task: a single message can list hundreds of users. */
  readonly #showIcons = scheduleDraw(() => ovService.setStatusForEverybody((uin) => this.getUserState(uin)));

  getUserState(uin: number): number {
    // The server sends the user's own changes only to others.
    return ovService.IM(uin) ? ovConst.UserInfo.onlineState : (this.#states.get(uin) ?? offline);
  }

  isOnline(uin: number): boolean {
    return this.getUserState(uin) >= online;
  }

  getAllState(): StateMap {
    return this.#states;
  }

  loadUserStatuses(loaded?: () => void): void {
    this.#root.SendCMDToServer([
      CMD.cs_get_online_users_states,
      ovConst.SessionID,
      ({ Free, Away, DND }) => {
        this.#states.clear();
        const lists: [users: number[], state: number][] = [
          [Free, online],
          [Away, away],
          [DND, dnd],
          [[ovConst.VerlaUIN], online],
        ];
        for (const [users, state] of lists) {
          for (const uin of users) this.#states.set(uin, state);
        }
        ovService.setStatusForEverybody((uin) => this.getUserState(uin));
        this.#root.$broadcast("allUsersOnlineStatusesChanged", [this.getAllState()]);
        loaded?.();
      },
    ]);
  }
}
