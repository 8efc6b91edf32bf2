import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { KnownUsers, NamedUser } from "./knownUsers.ts";

interface Lookups {
  /**
   * Calls `done` at once if all users are known. Otherwise the server is asked for the others, or for all with `force`.
   */
  find(uins: number[], done: (users: NamedUser[]) => void, force?: boolean): void;
  /** Must be called with every list of users after it was merged. */
  settle(users: UserRecord[]): void;
}

const timeoutMs = 7000;

/**
 * Responses look like the changes that the server sends by itself, and either may arrive first. So a lookup is settled
 * by any list that contains only users it asked for.
 */
export function userLookups(root: RootScope, known: KnownUsers): Lookups {
  const pending = new Set<{ asked: Set<number>; finish: () => void }>();
  const findSettled = (users: UserRecord[]) =>
    [...pending].find(({ asked }) => users.every(({ UIN }) => asked.has(UIN)));

  return {
    find(uins, done, force = false) {
      const answer = () => done(uins.map((uin) => known.read(uin)));
      const asked = new Set(force ? uins : uins.filter((uin) => !known.get(uin)));
      if (!asked.size) return answer();
      const lookup = {
        asked,
        finish: () => {
          clearTimeout(timer);
          pending.delete(lookup);
          answer();
        },
      };
      const timer = setTimeout(() => {
        console.warn(`_getUsersInfoByUins: server callback timeout for UINs ${[...asked]}`);
        lookup.finish();
      }, timeoutMs);
      pending.add(lookup);
      // Only changes are stored, not responses to lookups: the latest stored change number tells the next login from
      // where to continue.
      const merge = (users: UserRecord[]) => root.$broadcast("setAllUsersInfo", [users, !findSettled(users)]);
      root.SendCMDToServer([CMD.cs_get_users_changeid_data, ovConst.SessionID, [...asked].join(), merge]);
    },
    settle: (users) => findSettled(users)?.finish(),
  };
}
