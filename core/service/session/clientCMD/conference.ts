import { type CommandRows, fill } from "./rows.ts";

/** Text conferences. */
export const conferenceRows = {
  cs_get_channels_list: "",
  cs_join_txt_channel: "UID=1 Pass=2$",
  cs_leave_txt_channel: "UID=1",
  cs_create_txt_channel: "Name=1$ Topic=2$ Pass=3$ ConfType=4 JoinUsers=5",
  cs_put_msg2txt_channel: (args) => (args.length === 1 ? fill("1", args) : fill("UIN=1 UID=2 Msg=3 MsgType=4", args)),
  cs_try_to_change_conf_message: "1",
  cs_conf_got_message: "UID=1 ID=2",
  cs_conf_read_message: "UID=1 ID=2",
  cs_get_conf_user_list: "UID=1 Ranges=2|false",
  cs_get_channel_history_messages: "UID=1 Last=2 All=3|false",
  cs_sync_conf_history: "UID=1 Ranges=2 What=3?",
  cs_remove_conf_history: "UID=1",
  cs_forcibly_join_to_text_channel: "UINS=1 UID=2",
  cs_moder_delete_conf_message: "UID=1 Idx=2 Type=3",
  cs_typing_notify_conf: "UID=1 What=2",
} satisfies CommandRows;
