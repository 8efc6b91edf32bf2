/** Messages of the server about the session and the server itself, broadcasts and the bulletin board. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
  bodyOf,
  flag,
  hash,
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

const megabytes = (value: unknown) => number(value) * 1024 * 1024;
const optionalFlag = optional(flag);
const optionalText = optional(text);

/** The ports of the server's services. */
const ports = { PortNode: optionalNumber, PortFTP: optionalNumber, HTTPS: optionalFlag };

const attached = listOf(bodyOf({ OriginalFileName: text, Size: number, Hash: hash, UTCWriteTime: text }));

/** Removes the paragraph sign that the server may put before the text. */
export const broadcastText = (value: unknown): string => text(value).replace(ovConst.ovPara, "");

export const serviceMessages = {
  // The session
  /** Data of the user who has logged in, and of the server. */
  [CMD.sc_login]: openRecordOf({
    UIN: number,
    State: number,
    PvDlgIdx: number,
    OptionsPresetCRC32: number,
    OptionsPresetID: optionalNumber,
    MaxSelfMsgEditTime: optionalNumber,
    MaxUploadFileSize: optional(megabytes),
    ChangeID: optionalNumber,
    Sex: optionalNumber,
    Avatar: optionalNumber,
    AutoAwayTime: optionalNumber,
    UsersID: optionalNumber,
    TechID: optionalNumber,
    Nick: optionalText,
    CurrentDT: optionalText,
    ...ports,
  }),
  [CMD.sc_get_all_rights]: recordOf({ RightsSet: text }),
  [CMD.sc_login_finish]: recordOf({ RobotNick: text, CID: optional(text) }),
  [CMD.sc_registered]: recordOf({ UIN: number }),
  [CMD.sc_error]: recordOf({
    ErrNum: number,
    Params: optional((params) => [params].flat().map(name)),
    PortNode: optionalNumber,
    HTTPS: optionalFlag,
  }),
  [CMD.sc_drop_connect]: raw,
  [CMD.sc_halt]: raw,
  [CMD.sc_pong]: raw,
  [CMD.sc_token_created]: recordOf({ Where: text, Token: text, Type: optionalNumber }),

  // The server and its options
  [CMD.sc_common_options]: recordOf({ MaxSelfMsgEditTime: optionalNumber, MaxUploadFileSize: optional(megabytes) }),
  [CMD.sc_web_services_info]: recordOf({
    AliasAdmin: optionalText,
    AliasAPI: optionalText,
    AliasChat: optionalText,
    AliasFiles: optionalText,
    AliasForum: optionalText,
    AliasKanban: optionalText,
    LobbyEnable: optionalFlag,
    ForumEnable: optionalFlag,
    KanbanEnable: optionalFlag,
    ChatEnable: optionalFlag,
    AdminEnable: optionalFlag,
  }),
  [CMD.sc_server_ports]: openRecordOf(ports),
  /** Settings by name. */
  [CMD.sc_apply_client_settings]: openRecordOf({}),
  /** Announces another chat server. With `Immediately`, clients switch to it at once. */
  [CMD.sc_change_server]: recordOf({
    IP1: text,
    Port1: number,
    ServName: optionalText,
    Pass: optionalText,
    IP2: optionalText,
    Port2: optionalNumber,
    Immediately: flag,
  }),
  [CMD.sc_set_remote_client_current_place_id]: recordOf({ Show: flag, Place: number, ID: number }),
  [CMD.sc_integrations]: openRecordOf({}),
  [CMD.sc_serv_stat]: openRecordOf({}),
  [CMD.sc_get_msgtemplates]: (source: unknown) =>
    Object.fromEntries(Object.entries(readRecord(source) ?? {}).map(([name, template]) => [name, text(template)])),
  /** `Cmd` is the administrator's command that has been completed. */
  [CMD.sc_adm_command_complete]: recordOf({ Cmd: text }),
  [CMD.sc_all_users_changed]: raw,
  [CMD.Logs]: raw,

  // Broadcasts and the bulletin board. All times are in UTC.
  [CMD.sc_broadcast]: listOf(
    bodyOf({
      ID: number,
      DisplayName: name,
      uinOwner: number,
      dtCreatedUTC: text,
      /** 0: normal, 1: must be read, 2: must be answered. */
      msg_type: number,
      msg: text,
      files_list: attached,
      read_notify: flag,
    }),
  ),
  [CMD.sc_close_broadcast_window]: raw,
  [CMD.sc_broadcast_read_notify]: recordOf({ ID: number, ReadedCount: number, TotalCount: number, UserNick: name }),
  [CMD.sc_broadcast_sent_ok]: recordOf({ ID: optionalNumber }),
  [CMD.sc_broadcasts_list_history]: listOf(
    bodyOf({ Users: numbers, Msg: broadcastText, dtCreatedUTC: text, dtExpiredUTC: text, Files: attached }),
  ),
  [CMD.sc_bbs_changed]: raw,
  [CMD.sc_bbs_body]: listOf(
    bodyOf({ ID: number, UIN: number, DisplayName: name, Msg: text, dtCreated: text, Top: flag }),
  ),
};
