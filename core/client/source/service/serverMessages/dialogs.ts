/** Messages of the server about dialogs and their messages. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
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
import { dateMembers } from "../../../modules/ovtools/ovService/base/dates.ts";
import { readMessage, readMessages } from "./messages.ts";

/** A message was received or read, and with it all earlier ones of its dialog. */
const readMark = recordOf({ UIN: number, ID: number });
export type PrivateMark = ReturnType<typeof readMark> & {
  /** The user has read the messages, here or in another client. */
  iRead?: boolean;
};

/** A private dialog, both in the list of dialogs and when one is granted. */
export const readDialog = recordOf({
  UIN: optionalNumber,
  DisplayName: optional(name),
  Nick: optional(name),
  Avatar: optionalNumber,
  Sex: optionalNumber,
  ChangeID: optionalNumber,
  State: optionalNumber,
  onlineState: optionalNumber,
  /**
   * The newest message; how far the user has received and read the dialog (`IDMsg…`), and how far the partner has
   * (`IDMyMsg…`).
   */
  IDMsgLast: optionalNumber,
  IDMsgGot: optionalNumber,
  IDMsgRead: optionalNumber,
  IDMyMsgGot: optionalNumber,
  IDMyMsgRead: optionalNumber,
  MsgType: optionalNumber,
  MsgCut: optional(name),
  Speaker: optionalNumber,
  dt: optional(text),
  dtUTC: optional(text),
  /** A greeting that the partner shows to users who open a dialog with them. */
  HelloMsg: optional(text),
});

/** A page of history. `Data` is missing if the server has refused the request. */
const history = { Data: optional(readMessages), What: optional(text) };

/** A text conference that the user has joined. */
export type ConferenceRecord = ReturnType<typeof readConference>;
const readConference = recordOf({
  UID: optionalNumber,
  ConfName: optional(name),
  ConfTopic: optional(name),
  ConfType: optionalNumber,
  /** The voice or video conference that runs inside it. */
  State: number,
  Type: optionalNumber,
  Invoker: optionalNumber,
  Data: raw,
  /** The newest message, and how far the user has received and read the conference. */
  ConvID: optionalNumber,
  IDMsgGot: optionalNumber,
  IDMsgRead: optionalNumber,
  LastMsgType: optionalNumber,
  LastMsgCutText: optional(name),
  LastSpeaker: optionalNumber,
  dtUTCLastMsg: optional(text),
  UserListCRC32: optionalNumber,
  OpenNow: optional(flag),
});

/** One or several members have left. */
function readLeaving(source: unknown): { UID: number; UINS: number[] } {
  const { UID, UIN, UINS } = readRecord(source) ?? {};
  const several = numbers(UINS);
  return { UID: number(UID), UINS: several.length ? several : numbers(UIN) };
}

/**
 * Converts times like "2026-03-05T10:11:12Z", which some servers send in search results. Without a zone they are in
 * UTC.
 */
function searchTime(value: unknown): string {
  const written = text(value);
  const [, day, time, zone = "Z"] = /^(\d{4}-\d\d-\d\d)[T ]([\d:.]+)(Z|[+-][\d:]+)?$/.exec(written) ?? [];
  return day ? dateMembers.utcTime(Date.parse(`${day}T${time}${zone}`), true) : written;
}

export const dialogMessages = {
  // Messages
  [CMD.sc_private]: readMessage,
  [CMD.sc_put_msg2txt_channel]: readMessage,
  [CMD.sc_sync_private_history]: recordOf({ UINWith: optionalNumber, ...history }),
  [CMD.sc_sync_conf_history]: recordOf({ UID: optionalNumber, ...history }),
  [CMD.sc_channel_history_messages]: recordOf({ UID: optionalNumber, ...history }),
  [CMD.sc_search_history]: recordOf({
    /** The value that the request was marked with. Some servers don't return it. */
    Context: optional(text),
    /** "error" if the search has failed, with the reason in `Message`. */
    Status: text,
    Message: text,
    Items: listOf(
      bodyOf({
        MsgID: number,
        SenderUIN: number,
        DateUTC: searchTime,
        SnippetParts: listOf(bodyOf({ Text: name, Hit: flag })),
        Snippet: name,
        NormalizedMessage: recordOf({ RenderText: text }),
        MessageText: text,
        MsgType: number,
      }),
    ),
    HasMore: flag,
    NextCursor: text,
  }),
  [CMD.sc_typing_notify]: recordOf({ UIN: number, UID: optionalNumber }),
  [CMD.sc_typing_notify_conf]: recordOf({ UIN: number, UID: optionalNumber }),
  /** A notice of the server's technicians, for the dialog that `Place` (1 private, 2 conference) and `ID` name. */
  [CMD.sc_tech_message]: recordOf({
    Place: number,
    ID: number,
    StayOnTop: flag,
    Text: optional(text),
    Msg: optional(text),
    dt: optional(text),
    dtUTC: optional(text),
    Idx: optionalNumber,
    noBlink: optional(flag),
    noNotify: optional(flag),
  }),
  [CMD.sc_remove_conversations]: recordOf({ Private: flag, Conf: flag }),

  // Private dialogs
  [CMD.sc_grant_private_access]: readDialog,
  /** The version of the list, and the dialogs, the latest first. */
  [CMD.sc_private_dialogs]: recordOf({ DlgIdx: optionalNumber, Data: optional(listOf(readDialog)) }),
  [CMD.sc_del_private_dialog]: recordOf({ UIN: optionalNumber }),
  [CMD.sc_private_read]: readMark,
  [CMD.sc_private_got]: readMark,
  [CMD.sc_private_read_notify]: readMark,
  [CMD.sc_private_got_notify]: readMark,
  /** How far the partner has received and read the user's messages. */
  [CMD.sc_private_dialog_msg_states]: recordOf({
    UIN: optionalNumber,
    IDMsgGot: optionalNumber,
    IDMsgRead: optionalNumber,
  }),

  // Conferences
  [CMD.sc_join_txt_channel]: readConference,
  /** `Ranges` ("5-7,9") may be sent instead of `UINS`. */
  [CMD.sc_conf_user_list]: recordOf({ UID: number, UserListCRC32: number, UINS: numbers, Ranges: text }),
  [CMD.sc_join_newbies_to_txt_conf]: recordOf({ UID: number, UINS: numbers }),
  [CMD.sc_leave_txt_channel]: readLeaving,
  [CMD.sc_kill_txt_ch]: recordOf({ UID: number }),
  [CMD.sc_tech_kick]: recordOf({ UID: number, ModerDisplayName: optional(name) }),
  [CMD.sc_conf_read]: recordOf({ UID: number, ID: number }),
  [CMD.sc_txt_channel_give_grant]: openRecordOf({ UID: number }),
  [CMD.sc_get_channels_list]: entriesOf(
    "UID",
    bodyOf({ UID: number, Name: name, Topic: name, UsersCount: number, ConfType: number, Secured: flag }),
  ),
};
