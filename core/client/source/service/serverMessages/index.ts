/**
 * Readers for all messages from the server, by command code. A record is validated and converted once, when it arrives,
 * so numbers are numbers and missing fields are typed as such. A message without a reader is dropped.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { ServerRequestCode } from "../../../modules/ovtools/other/commands.ts";
import { dialogMessages } from "./dialogs.ts";
import { fileMessages } from "./files.ts";
import { mediaMessages } from "./media.ts";
import { peopleMessages } from "./people.ts";
import { serviceMessages } from "./services.ts";

export const serverMessages = {
  ...serviceMessages,
  ...peopleMessages,
  ...dialogMessages,
  ...mediaMessages,
  ...fileMessages,
};
type Readers = typeof serverMessages;
export type ServerMessages = { [C in keyof Readers]: ReturnType<Readers[C]> };

/**
 * Requests that views make to have something to show. If the connection is lost before the answer, the last request of
 * each code is sent again after the next login. For all other requests the caller handles that.
 */
export const resentRequests = {
  [CMD.cs_get_msgtemplates]: CMD.sc_get_msgtemplates,
  [CMD.cs_get_broadcasts_history]: CMD.sc_broadcasts_list_history,
  [CMD.cs_get_private_info]: CMD.sc_private_info,
  [CMD.cs_get_uin_foto]: CMD.sc_user_foto,
  [CMD.cs_get_uin_info]: CMD.sc_get_uin_info,
  [CMD.cs_get_user_computer_info]: CMD.sc_user_computer_info,
  [CMD.cs_get_active_window_caption]: CMD.sc_user_active_window_caption,
  [CMD.cs_get_remote_uin_current_time]: CMD.sc_user_current_time,
  [CMD.cs_get_user_gps_history]: CMD.sc_user_gps_history,
  [CMD.cs_get_users_list]: CMD.sc_users_list,
  [CMD.cs_get_users_for_redirect_dialog]: CMD.sc_users_list_for_redirect_dialog,
  [CMD.cs_find_users]: CMD.sc_find_users_list,
  [CMD.cs_search_history]: CMD.sc_search_history,
  [CMD.cs_get_channels_list]: CMD.sc_get_channels_list,
  [CMD.cs_create_token]: CMD.sc_token_created,
  [CMD.cs_get_contacts_list]: CMD.sc_get_contacts_list,
  [CMD.cs_get_common_contacts_list]: CMD.sc_get_common_contacts_list,
  [CMD.cs_private_get_dialog_msg_states]: CMD.sc_private_dialog_msg_states,
} as const;

/** The message that answers each request. If the server refuses the request, the answer is a record without fields. */
export const responseOf = {
  ...resentRequests,

  [CMD.cs_ping2]: CMD.sc_pong,
  [CMD.cs_get_options_preset]: CMD.sc_apply_client_settings,
  [CMD.cs_stat]: CMD.sc_serv_stat,
  [CMD.cs_get_bbs]: CMD.sc_bbs_body,
  [CMD.cs_send_broadcast]: CMD.sc_broadcast_sent_ok,

  [CMD.cs_get_users_changeid_data]: CMD.sc_users_changeid_data,
  [CMD.cs_get_fresh_users_data]: CMD.sc_users_changeid_data,
  [CMD.cs_set_account_password]: CMD.sc_change_password,
  [CMD.cs_set_uin_info]: CMD.sc_users_changeid_data,
  [CMD.cs_get_user_avatars]: CMD.sc_users_avatars,
  [CMD.cs_get_online_users_states]: CMD.sc_online_users_states,
  [CMD.cs_users_live_search]: CMD.sc_users_live_search,
  [CMD.cs_get_depts_list]: CMD.sc_dept_list,
  [CMD.cs_web_get_user_foto_file]: CMD.sc_web_user_foto_file,
  [CMD.cs_adm_check_user_pwd]: CMD.sc_adm_check_user_pwd_state,
  [CMD.cs_get_ignores_list]: CMD.sc_ignores_list,

  [CMD.cs_get_private_dialogs]: CMD.sc_private_dialogs,
  [CMD.cs_del_private_dialog]: CMD.sc_del_private_dialog,
  [CMD.cs_private_msg_got]: CMD.sc_private_got,
  [CMD.cs_private_msg_read]: CMD.sc_private_read,
  [CMD.cs_sync_private_history]: CMD.sc_sync_private_history,
  [CMD.cs_sync_private_history_last]: CMD.sc_sync_private_history,
  [CMD.cs_sync_conf_history]: CMD.sc_sync_conf_history,
  [CMD.cs_get_channel_history_messages]: CMD.sc_channel_history_messages,
  [CMD.cs_create_txt_channel]: CMD.sc_join_txt_channel,
  [CMD.cs_get_conf_user_list]: CMD.sc_conf_user_list,

  [CMD.cs_media_conf_join]: CMD.sc_media_conf_join,
  [CMD.cs_get_media_conf_user_list]: CMD.sc_media_conf_user_list,

  [CMD.cs_is_file_exists]: CMD.sc_file_exists,
  [CMD.cs_files_bundle_check]: CMD.sc_files_bundle_check,
  [CMD.cs_get_image_thumbs]: CMD.sc_image_thumbs,
  [CMD.cs_get_public_ftp_info]: CMD.sc_public_ftp_info,
} as const satisfies Partial<Record<ServerRequestCode, keyof ServerMessages>>;

type Answers = { [R in keyof typeof responseOf]: ServerMessages[(typeof responseOf)[R]] };

declare module "../../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers extends Answers {}
}
