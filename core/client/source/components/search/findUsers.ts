import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import { findNamed } from "../../ui/searchKey.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

export type FoundUser = ServerMessages[typeof CMD.sc_find_users_list][number];

/**
 * Called with the people found. Those with that name or number come first: the text may also be part of a login or a
 * department. `named` is the only one with that name or number. Enter before the results are listed means this person:
 * without having seen the list, the user can't mean one of several.
 */
type OnFound = (users: FoundUser[], named: FoundUser | undefined) => void;

interface PendingSearch {
  session: string;
  /** Whether the server has refused a request since. Refusals don't name the request, so it may have been this one. */
  mayBeRefused: boolean;
  onFound(users: FoundUser[]): void;
}

const fields = "DISPLAYNAME,STATE,UIN,SEX,EMAIL";

/** Pending searches of all views, oldest first. Answers arrive in this order and carry no ID. */
let pending: PendingSearch[] = [];
let latest: PendingSearch | undefined;
let isListening = false;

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
  if (!isListening) root.$on("serverRefused", onServerRefused);
  isListening = true;

  function ask(text: string, onFound: OnFound): void {
    const mine = ++last;
    const session = ovConst.SessionID;
    latest = {
      session,
      mayBeRefused: false,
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
    pending = [...pending.filter((search) => search.session === session), latest];
    // Each request has its own callback, by which the hub knows which one to repeat after a reconnect.
    root.SendCMDToServer([CMD.cs_find_users, session, text, fields, maxResults, (users) => answer(users)]);
  }
  return ask;
}

function onServerRefused(): void {
  const search = pending.find(({ mayBeRefused }) => !mayBeRefused);
  if (search) search.mayBeRefused = true;
}

function answer(users: FoundUser[]): void {
  const isGone = ({ mayBeRefused, session }: PendingSearch) => mayBeRefused || session !== ovConst.SessionID;
  while (pending.length > 1 && isGone(pending[0] as PendingSearch)) pending.shift();
  // If a search was wrongly taken for refused, its answer went to the next one. The answer that is then left over
  // belongs to the latest search.
  (pending.shift() ?? latest)?.onFound(users);
}
