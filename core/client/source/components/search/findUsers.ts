import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";

export type FoundUser = ServerMessages[typeof CMD.sc_find_users_list][number];

const fields = "DISPLAYNAME,STATE,UIN,SEX,EMAIL";

/** Asks the server for the people whom a text fits, without the user himself. Only the last question is answered. */
export function userSearch(root: RootScope, most: number): (text: string, take: (users: FoundUser[]) => void) => void {
  let last = 0;
  return (text, take) => {
    const mine = ++last;
    root.SendCMDToServer([
      CMD.cs_find_users,
      ovConst.SessionID,
      text,
      fields,
      most,
      (users) => {
        if (mine === last) take(users.filter(({ UIN }) => !ovService.IM(UIN)));
      },
    ]);
  };
}
