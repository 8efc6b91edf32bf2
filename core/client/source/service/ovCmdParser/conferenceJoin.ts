import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovConst } from "../ovConst.ts";
import type { HubContext, ServerHandlers } from "./hub.ts";
import type { ConferenceRecord, MemberList } from "./serverRecords.ts";

declare module "../../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers {
    [CMD.cs_get_conf_user_list]: Partial<MemberList> & Pick<MemberList, "UID" | "UserListCRC32">;
  }
}

/** Who is in a text conference, the user himself included: the local database knows it as long as the checksum is right. */
export function joinHandlers({ root, callbacks }: HubContext): ServerHandlers {
  function join(record: Partial<ConferenceRecord>): void {
    if (!record.UID) return;
    const conference = { ...record, UID: record.UID, State: Number.parseInt(String(record.State), 10) || 0 };
    root.$broadcast("hidelockInterface");
    root.$broadcast("addNewConfData", [{ ...conference }]);
    root.$broadcast("getConfUins", [conference.UID, (rows) => findMembers(conference, rows)]);
    callbacks.resolve(CMD.cs_create_txt_channel, conference);
  }

  function findMembers({ UID, UserListCRC32 }: ConferenceRecord, rows: { CRC32: number; UINS: string }[]): void {
    const [cached] = rows;
    if (cached && cached.CRC32 === Number(UserListCRC32) && cached.UINS.split(",").includes(ownNumber())) {
      showMembers({ UID, UserListCRC32: cached.CRC32, UINS: cached.UINS });
      return;
    }
    root.SendCMDToServer([
      CMD.cs_get_conf_user_list,
      ovConst.SessionID,
      UID,
      true,
      (answer) => {
        const list = { ...answer, UINS: memberNumbers(answer).join() };
        root.$broadcast("setConfUins", [list.UID, list.UserListCRC32, list.UINS]);
        showMembers(list);
      },
    ]);
  }

  function showMembers(list: MemberList): void {
    root.$broadcast("getInfoByUserUINs", [
      list.UINS,
      (users) => root.$broadcast("confUserList", [list.UID, users, list.UINS, true]),
    ]);
  }

  function addNewcomers({ UID, UINS = "" }: MemberList): void {
    const newcomers = UINS.split(",").filter((uin) => uin !== "" && uin !== ownNumber());
    if (!newcomers.length) return;
    root.$broadcast("getInfoByUserUINs", [
      newcomers,
      (users) => {
        const present = users.map((user) => ({ onlineState: ovConst.states.online, ...user }));
        root.$broadcast("confUserList", [UID, present, newcomers]);
      },
    ]);
  }

  return {
    [CMD.sc_join_txt_channel]: join,
    [CMD.sc_join_newbies_to_txt_conf]: addNewcomers,
  };
}

const ownNumber = () => String(ovConst.UserInfo.UIN);

function memberNumbers({ Ranges, UINS = "" }: Partial<MemberList>): (string | number)[] {
  if (!Ranges) return UINS.split(",");
  return Ranges.split(",").flatMap((item): (string | number)[] => {
    if (item.indexOf("-") < 1) return [item];
    const [first, last] = item.split("-").map(Number) as [number, number];
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  });
}
