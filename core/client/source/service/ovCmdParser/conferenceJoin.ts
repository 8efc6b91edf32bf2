import { CMD } from "../../../modules/cmd/cmd.ts";
import type { MembersRow } from "../localTables.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { HubContext, ServerHandlers } from "./hub.ts";

/**
 * Loads the members of a text conference, the user included: from the local database if its checksum is current,
 * otherwise from the server.
 */
export function joinHandlers({ root, callbacks }: HubContext) {
  function join(conference: ServerMessages[typeof CMD.sc_join_txt_channel]): void {
    const { UID, UserListCRC32 } = conference;
    if (!UID) return;
    root.$broadcast("hidelockInterface");
    root.$broadcast("addNewConfData", [{ ...conference, UID }]);
    root.$broadcast("getConfUins", [UID, ([cached]) => findMembers(UID, UserListCRC32, cached)]);
    // Matches by name: colleagues may add the user to their conferences while the user's own is still being created.
    const isRequested = ({ confName }: { confName?: string }) => confName?.trim() === conference.ConfName?.trim();
    callbacks.takeFirst(CMD.cs_create_txt_channel, isRequested)?.(conference);
  }

  function findMembers(uid: number, checksum: number | undefined, cached: MembersRow | undefined): void {
    const uins = cached?.CRC32 === checksum ? (cached?.UINS.split(",").map(Number) ?? []) : [];
    if (uins.includes(ovConst.UserInfo.UIN)) {
      showMembers(uid, uins);
      return;
    }
    root.SendCMDToServer([
      CMD.cs_get_conf_user_list,
      ovConst.SessionID,
      uid,
      true,
      (answer) => {
        const members = answer.Ranges ? expandRanges(answer.Ranges) : answer.UINS;
        root.$broadcast("setConfUins", [answer.UID, answer.UserListCRC32, members.join()]);
        showMembers(answer.UID, members);
      },
    ]);
  }

  function showMembers(uid: number, uins: number[]): void {
    root.$broadcast("getInfoByUserUINs", [uins, (users) => root.$broadcast("confUserList", [uid, users, uins, true])]);
  }

  return {
    [CMD.sc_join_txt_channel]: join,
    [CMD.sc_join_newbies_to_txt_conf]({ UID, UINS }) {
      const newcomers = UINS.filter((uin) => uin !== ovConst.UserInfo.UIN);
      if (!newcomers.length) return;
      root.$broadcast("getInfoByUserUINs", [
        newcomers,
        (users) => {
          const present = users.map((user) => ({ onlineState: ovConst.states.online, ...user }));
          root.$broadcast("confUserList", [UID, present, newcomers]);
        },
      ]);
    },
  } satisfies ServerHandlers;
}

/** A longer list can only be an error. */
const maxMembers = 100_000;

/** Expands ranges such as "5-7,9". */
function expandRanges(ranges: string): number[] {
  const uins: number[] = [];
  for (const item of ranges.split(",")) {
    const [first = 0, last = first] = item.split("-").map(Number);
    for (let uin = first; uin <= last && uins.length < maxMembers; uin++) uins.push(uin);
  }
  return uins;
}
