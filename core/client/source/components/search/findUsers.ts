import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

export type FoundUser = ServerMessages[typeof CMD.sc_find_users_list][number];

interface Question {
  session: string;
  /** The server has refused something since, and doesn't say what. */
  isDoubted: boolean;
  take(users: FoundUser[]): void;
}

const fields = "DISPLAYNAME,STATE,UIN,SEX,EMAIL";

/** Of all views, the oldest first: answers come in the order of the questions, and name none. */
let waiting: Question[] = [];
let latest: Question | undefined;
let hearsErrors = false;

/**
 * Asks the server for the people whom a text fits, without the user himself. Only the last question is answered. `isBlank`
 * tells that nobody stands where they come in, so that they push nobody away.
 */
export function userSearch(
  root: RootScope,
  most: number,
  isBlank = () => false,
): (text: string, take: (users: FoundUser[]) => void) => void {
  let last = 0;
  if (!hearsErrors) root.$on("serverRefused", doubt);
  hearsErrors = true;

  function ask(text: string, take: (users: FoundUser[]) => void): void {
    const mine = ++last;
    const session = ovConst.SessionID;
    latest = {
      session,
      isDoubted: false,
      take(users) {
        const show = () => {
          if (mine === last) take(users.filter(({ UIN }) => !ovService.IM(UIN)));
        };
        if (isBlank()) show();
        else whenPointerIdle(show);
      },
    };
    waiting = [...waiting.filter((question) => question.session === session), latest];
    // A function of its own for each question: by that the hub knows which one to repeat after a lost connection.
    root.SendCMDToServer([CMD.cs_find_users, session, text, fields, most, (users) => answer(users)]);
  }
  return ask;
}

function doubt(): void {
  const question = waiting.find(({ isDoubted }) => !isDoubted);
  if (question) question.isDoubted = true;
}

function answer(users: FoundUser[]): void {
  const isGone = ({ isDoubted, session }: Question) => isDoubted || session !== ovConst.SessionID;
  while (waiting.length > 1 && isGone(waiting[0] as Question)) waiting.shift();
  // One that was given up without need has left its answer to the next, whose own comes now.
  (waiting.shift() ?? latest)?.take(users);
}
