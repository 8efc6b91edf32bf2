/** What the server tells of people. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
  type Body,
  bodyOf,
  entriesOf,
  flag,
  listOf,
  name,
  number,
  numbers,
  openRecordOf,
  optional,
  optionalNumber,
  raw,
  readRecord,
  recordOf,
  text,
} from "../../../modules/ovtools/other/fields.ts";
import { ovConst } from "../ovConst.ts";

/** What the user directory holds of a user. */
export type UserRecord = Body<typeof readUser>;
const readUser = bodyOf({
  UIN: number,
  /** Missing in some answers, which then bring `Nick`. */
  DisplayName: optional(name),
  Nick: optional(name),
  /** Checksum of the picture, 0 without one. */
  Avatar: optionalNumber,
  Sex: optionalNumber,
  /** -1 for a deleted user. */
  ChangeID: optionalNumber,
  TeamLead: optional(flag),
  onlineState: optionalNumber,
});

/** Who came and who went; `States` runs parallel to `Online`, also where the server leaves one out. */
export type StateChanges = ReturnType<typeof readStateChanges>;
function readStateChanges(source: unknown): { Online: number[]; Offline: number[]; States: (number | undefined)[] } {
  const { Online, Users, Offline, States, Statuses } = readRecord(source) ?? {};
  return {
    Online: numbers(Online || Users),
    Offline: numbers(Offline),
    States: text(States || Statuses)
      .split(",")
      .map(optionalNumber),
  };
}

/** An entry of a list of contacts: a group, or a person in one. */
const readContact = bodyOf({
  ID: optionalNumber,
  /** The same, in some lists. */
  id: optionalNumber,
  /** 0 at the root, -1 for what is not shown, else the `GroupID` of a group. */
  ParentID: number,
  DisplayName: optional(name),
  IsGroup: optional(flag),
  GroupName: optional(name),
  GroupID: optionalNumber,
  UIN: optionalNumber,
  State: optionalNumber,
  TeamLead: optional(flag),
});
const readContacts = (source: unknown) =>
  listOf(readContact)(Array.isArray(source) ? source : readRecord(source)?.Body);

/** Of somebody without a state it is only known that nobody has seen him. */
const stateOf = (value: unknown) => optionalNumber(value) ?? ovConst.states.offline;

export const peopleMessages = {
  [CMD.sc_user_state]: recordOf({ UIN: number, State: optionalNumber }),
  [CMD.sc_just_connect_disconnect_users]: readStateChanges,
  [CMD.sc_online_notify]: recordOf({ UIN: number }),
  [CMD.sc_remove_users]: recordOf({ UINS: numbers }),
  [CMD.sc_users_changeid_data]: listOf(readUser),
  [CMD.sc_users_avatars]: listOf(bodyOf({ UIN: number, CRC32: number, Data: text })),
  /** Whom of them the server counts as present in which way. */
  [CMD.sc_online_users_states]: recordOf({ Free: numbers, Away: numbers, DND: numbers }),
  /** The asked fields, by their upper-case names. */
  [CMD.sc_private_info]: openRecordOf({ UIN: optionalNumber, DISPLAYNAME: optional(name) }),
  /** A checksum of 0 is no picture, which is a JPEG in base64. */
  [CMD.sc_user_foto]: recordOf({ CRC32: number, Foto: text }),
  /** The whole profile, which also goes back whole. */
  [CMD.sc_get_uin_info]: openRecordOf({ UIN: number }),
  /** Each client with which the user is logged in. */
  [CMD.sc_user_computer_info]: recordOf({
    Data: listOf(
      bodyOf({
        Client: name,
        MAC: name,
        CID: name,
        NetName: name,
        Reflink: name,
        IP: name,
        UserAgent: name,
        HardwareID: name,
      }),
    ),
  }),
  [CMD.sc_user_active_window_caption]: recordOf({ UINFrom: number, AppName: name, Caption: name }),
  [CMD.sc_get_remote_uin_current_time]: recordOf({ UINFrom: number, CIDFrom: text }),
  /** Empty when nobody answered for the user. */
  [CMD.sc_user_current_time]: recordOf({ UIN: optionalNumber, DateTime: text }),
  [CMD.sc_user_gps_history]: recordOf({
    Data: listOf(bodyOf({ Latitude: optionalNumber, Longitude: optionalNumber, dtUTC: text })),
  }),

  [CMD.sc_users_list]: entriesOf("UIN", readUser),
  [CMD.sc_find_users_list]: entriesOf(
    "UIN",
    bodyOf({ UIN: number, DISPLAYNAME: name, STATE: stateOf, SEX: number, EMAIL: name }),
  ),
  [CMD.sc_users_list_for_redirect_dialog]: recordOf({ WebSupport: flag, Users: listOf(readUser) }),
  [CMD.sc_get_contacts_list]: readContacts,
  [CMD.sc_get_common_contacts_list]: readContacts,
  /** One text: the number of users, then each one's number, name and what is ignored of him. */
  [CMD.sc_ignores_list]: recordOf({ Data: text }),
  /** Says that the password is another one now. */
  [CMD.sc_change_password]: raw,
  [CMD.sc_users_live_search]: raw,
  [CMD.sc_dept_list]: raw,
  [CMD.sc_web_user_foto_file]: raw,
  /** 0 for the right password. */
  [CMD.sc_adm_check_user_pwd_state]: recordOf({ Result: optionalNumber }),
  /** 0 for a list that has not changed. */
  [CMD.sc_caches]: recordOf({ PublicContacts: number, PersonalContacts: number }),
};
