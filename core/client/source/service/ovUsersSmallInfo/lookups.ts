import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { KnownUsers, NamedUser } from "./knownUsers.ts";

interface Lookups {
  /** Answers at once when everybody is known; else the server is asked for the others, or for all with `force`. */
  find(uins: number[], done: (users: NamedUser[]) => void, force?: boolean): void;
  /** To be told of every list of users that has been merged. */
  settle(users: UserRecord[]): void;
}

const patience = 7000;

/**
 * The server's answers look just like the changes that it tells on its own, and one may come in the place of the other.
 * So a question is settled by whatever list names nobody but those whom it asked for.
 */
export function userLookups(root: RootScope, known: KnownUsers): Lookups {
  const waiting = new Set<{ asked: Set<number>; finish: () => void }>();
  const answeredBy = (users: UserRecord[]) =>
    [...waiting].find(({ asked }) => users.every(({ UIN }) => asked.has(UIN)));

  return {
    find(uins, done, force = false) {
      const answer = () => done(uins.map((uin) => known.read(uin)));
      const asked = new Set(force ? uins : uins.filter((uin) => !known.get(uin)));
      if (!asked.size) return answer();
      const lookup = {
        asked,
        finish: () => {
          clearTimeout(timer);
          waiting.delete(lookup);
          answer();
        },
      };
      const timer = setTimeout(() => {
        console.warn(`_getUsersInfoByUins: server callback timeout for UINs ${[...asked]}`);
        lookup.finish();
      }, patience);
      waiting.add(lookup);
      // Only changes are stored: by them the next login tells from where on it needs the news.
      const take = (users: UserRecord[]) => root.$broadcast("setAllUsersInfo", [users, !answeredBy(users)]);
      root.SendCMDToServer([CMD.cs_get_users_changeid_data, ovConst.SessionID, [...asked].join(), take]);
    },
    settle: (users) => answeredBy(users)?.finish(),
  };
}
