/** Messages of the server about users. */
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

/** The record of a user in the user directory. */
export type UserRecord = Body<typeof readUser>;
const readUser = bodyOf({
  UIN: number,
  /** Missing in some responses, which have `Nick` instead. */
  DisplayName: optional(name),
  Nick: optional(name),
  /** The checksum of the picture; 0 without one. */
  Avatar: optionalNumber,
  Sex: optionalNumber,
  /** -1 for a deleted user. */
  ChangeID: optionalNumber,
  TeamLead: optional(flag),
  onlineState: optionalNumber,
});

/** Users who have come online or gone offline. `States` is parallel to `Online`; some servers leave out entries. */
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

/** An entry of a contact list: a group, or a person in one. */
const readContact = bodyOf({
  ID: optionalNumber,
  /** The same as `ID`, in some lists. */
  id: optionalNumber,
  /** 0 for the root, -1 for hidden entries, otherwise the `GroupID` of a group. */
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

/** A user without a state counts as offline. */
const stateOf = (value: unknown) => optionalNumber(value) ?? ovConst.states.offline;

const readFoundUsers = entriesOf(
  "UIN",
  bodyOf({ UIN: number, DISPLAYNAME: name, STATE: stateOf, SEX: number, EMAIL: name }),
);

export const peopleMessages = {
  [CMD.sc_user_state]: recordOf({ UIN: number, State: optionalNumber }),
  [CMD.sc_just_connect_disconnect_users]: readStateChanges,
  [CMD.sc_online_notify]: recordOf({ UIN: number }),
  [CMD.sc_remove_users]: recordOf({ UINS: numbers }),
  [CMD.sc_users_changeid_data]: listOf(readUser),
  [CMD.sc_users_avatars]: listOf(bodyOf({ UIN: number, CRC32: number, Data: text })),
  /** The users in each presence state. */
  [CMD.sc_online_users_states]: recordOf({ Free: numbers, Away: numbers, DND: numbers }),
  /** The requested fields, with upper-case names. */
  [CMD.sc_private_info]: openRecordOf({ UIN: optionalNumber, DISPLAYNAME: optional(name) }),
  /** `Foto` is a JPEG in base64. A checksum of 0 means that there is no picture. */
  [CMD.sc_user_foto]: recordOf({ CRC32: number, Foto: text }),
  /** The whole profile. It is also sent back as a whole, so unknown fields are kept. */
  [CMD.sc_get_uin_info]: openRecordOf({ UIN: number }),
  /** All clients with which the user is logged in. */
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
  /** Empty if no client of the user has answered. */
  [CMD.sc_user_current_time]: recordOf({ UIN: optionalNumber, DateTime: text }),
  [CMD.sc_user_gps_history]: recordOf({
    Data: listOf(bodyOf({ Latitude: optionalNumber, Longitude: optionalNumber, dtUTC: text })),
  }),

  [CMD.sc_users_list]: entriesOf("UIN", readUser),
  /** `Fields` repeats the requested fields. */
  [CMD.sc_find_users_list]: (source: unknown) => ({
    Fields: text(readRecord(source)?.Fields),
    users: readFoundUsers(source),
  }),
  [CMD.sc_users_list_for_redirect_dialog]: recordOf({ WebSupport: flag, Users: listOf(readUser) }),
  [CMD.sc_get_contacts_list]: readContacts,
  [CMD.sc_get_common_contacts_list]: readContacts,
  /** `Data` is a single text: the number of users, then number, name and ignored events for each. */
  [CMD.sc_ignores_list]: recordOf({ Data: text }),
  /** Confirms that the password has been changed. */
  [CMD.sc_change_password]: raw,
  [CMD.sc_users_live_search]: raw,
  [CMD.sc_dept_list]: raw,
  [CMD.sc_web_user_foto_file]: raw,
  /** 0 if the password is right. */
  [CMD.sc_adm_check_user_pwd_state]: recordOf({ Result: optionalNumber }),
  /** 0 for a list that hasn't changed. */
  [CMD.sc_caches]: recordOf({ PublicContacts: number, PersonalContacts: number }),
};
