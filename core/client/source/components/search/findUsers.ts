import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import { findNamed } from "../../ui/searchKey.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

type Answer = ServerMessages[typeof CMD.sc_find_users_list];
export type FoundUser = Answer["users"][number];

/**
 * Called with the people found. Those with that name or number come first: the text may also be part of a login or a
 * department. `named` is the only one with that name or number. Enter before the results are listed means this person:
 * without having seen the list, the user can't mean one of several.
 */
type OnFound = (users: FoundUser[], named: FoundUser | undefined) => void;

interface Search {
  session: string;
  fields: string;
  onFound(users: FoundUser[]): void;
}

/** Pending searches of all views, oldest first. Answers arrive in this order, but the server may leave some out. */
let pending: Search[] = [];
let latest: Search | undefined;
/** Number of the latest search since none was pending. */
let order = 0;

/**
 * Returns the fields to request, in one of 120 orders. The answer repeats them, so their order tells which of several
 * pending searches it belongs to.
 */
function fieldsInOrder(): string {
  const rest = ["DISPLAYNAME", "STATE", "UIN", "SEX", "EMAIL"];
  const fields: string[] = [];
  for (let n = order; rest.length; n = Math.floor(n / (rest.length + 1))) {
    fields.push(...rest.splice(n % rest.length, 1));
  }
  return fields.join();
}

/**
 * Returns a function that searches for people on the server. It leaves out the user, and only the latest search gets a
 * result. Unless `canShowAtOnce` returns true, the result waits until the pointer is idle, so that no row moves under
 * it.
 */
export function userSearch(
  root: RootScope,
  maxResults: number,
  canShowAtOnce = () => false,
): (text: string, onFound: OnFound) => void {
  let last = 0;

  function ask(text: string, onFound: OnFound): void {
    const mine = ++last;
    const session = ovConst.SessionID;
    order = pending.length ? order + 1 : 0;
    const fields = fieldsInOrder();
    latest = {
      session,
      fields,
      onFound(users) {
        const show = () => {
          if (mine !== last) return;
          const others = users.filter(({ UIN }) => !ovService.IM(UIN));
          const named = findNamed(others, text, ({ DISPLAYNAME }) => DISPLAYNAME);
          const [first, second] = named;
          // If the list is full, the server may know more people of that name, but not of that number.
          const isOnly = !second && (users.length < maxResults || String(first?.UIN) === text);
          onFound([...new Set([...named, ...others])], isOnly ? first : undefined);
        };
        if (canShowAtOnce()) show();
        else whenPointerIdle(show);
      },
    };
    // After a reconnect, the hub repeats only the last one.
    if (pending.at(-1)?.session !== session) pending = pending.slice(-1);
    pending.push(latest);
    // Each request has its own callback, by which the hub knows which one to repeat after a reconnect.
    root.SendCMDToServer([CMD.cs_find_users, session, text, fields, maxResults, (found) => answer(found)]);
  }
  return ask;
}

function answer({ Fields, users }: Answer): void {
  const at = pending.findIndex(({ fields }) => fields === Fields);
  // The searches before it get no answer any more. If none is left, the hub has repeated the latest after a reconnect.
  const search = pending.splice(0, Math.max(at, 0) + 1).at(-1) ?? latest;
  search?.onFound(users);
}
