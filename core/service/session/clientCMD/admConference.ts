import type { CommandRows } from "./rows.ts";

/** Administration of conferences, the bulletin board and other users' history. */
export const admConferenceRows = {
  // Text conferences and moderators
  cs_adm_get_active_conf_list: "",
  cs_adm_get_all_text_confs: "",
  cs_adm_get_conf_names_by_uid_list: "UIDS=1",
  cs_adm_get_users_in_conf: "UID=1",
  cs_adm_kick_users_from_conf: "UID=1 UINS=2",
  cs_adm_kill_txt_conf: "UID=1",
  cs_adm_delete_conf_message: "UID=1 Idx=2",
  cs_adm_get_moderators: "",
  cs_adm_add_moderator: "UIN=1 UID=2|-1",
  cs_adm_del_moderator_confs: "UIN=1 UIDS=2",
  cs_adm_delete_moderators: "UINS=1",

  // Auto conferences
  cs_adm_get_auto_conf_list: "",
  cs_adm_add_auto_conf: "Name=1 Topic=2 Password=3 ConnectAllFlag=4 BlockCloseFlag=5 SyncLogsFlag=6 InvisibleFlag=7",
  cs_adm_update_auto_conf: "UID=1 Topic=2 Password=3 ConnectAllFlag=4 BlockCloseFlag=5 SyncLogsFlag=6 InvisibleFlag=7",
  cs_adm_del_auto_conf: "UIDS=1",
  cs_adm_add_group_to_auto_conf: "UID=1 ID=2",
  cs_adm_del_group_from_auto_conf: "UID=1 IDS=2",

  // Bulletin board
  cs_adm_get_bbs_msg_list: ([onlyCurrent]) => ({ Actual: Boolean(onlyCurrent) }),
  cs_adm_bbs_get_msg: "ID=1",
  cs_adm_add_bbs_message: "dtActualTo=1 Sticky=2 Msg=3",
  cs_adm_bbs_modify_msg: "ID=1 dtActualTo=2 Sticky=3 Msg=4",
  cs_adm_bbs_del_messages: "IDS=1",
  cs_adm_bbs_clear_actual: "",

  // History viewing
  cs_adm_get_history_info_private: "dtUTCFrom=1 dtUTCTo=2 UIN1=3 UIN2=4",
  cs_adm_get_history_private: "StartConvID=1 EndConvID=2 UIN1=3 UIN2=4",
  cs_adm_get_history_info_conf: "dtUTCFrom=1 dtUTCTo=2 UID=3",
  cs_adm_get_history_conf: "StartConvID=1 EndConvID=2 UID=3",
  cs_adm_get_history_private_user_pairs: "",
} satisfies CommandRows;
