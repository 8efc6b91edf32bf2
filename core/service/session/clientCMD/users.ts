import type { CommandRows } from "./rows.ts";

/** The directory of users, requests to another user's client, contacts and ignore lists. */
export const userRows = {
  // User directory
  cs_get_fresh_users_data: "UsersID=1",
  cs_get_users_changeid_data: "UINS=1",
  cs_get_user_avatars: "UINS=1 Width=2 Height=3",
  cs_users_live_search: "Mask=1$ Limit=2 What=3 State=4 From=5",
  cs_find_users: "GoogleStyle=true SeachSt=1$ Fields=2 Limit=3",
  cs_get_users_list: "ListType=1 Num=2 UINS=3 PresetID=4",
  cs_get_uin_info: "UIN=1",
  cs_set_uin_info: "1",
  cs_get_uin_foto: "UIN=1",
  cs_set_uin_foto: "Buf=1",
  cs_web_get_user_foto_file: "UIN=1",
  cs_get_removed_user_info: "UIN=1",
  cs_get_private_info: "UIN=1 What=2",
  cs_get_depts_list: "",
  cs_get_online_users_states: "",

  // Requests aimed at another user's client
  cs_set_user_online_notify: "UIN=1 On=2",
  cs_get_remote_uin_current_time: "UIN=1",
  cs_send_my_current_time: "UINTo=1 CIDTo=2 DateTime=3",
  cs_get_user_computer_info: "UIN=1#",
  cs_get_active_window_caption: "UIN=1",
  cs_remote_exec: "Cmd=1 JSONData=2",
  cs_get_book: "Name=1",

  // Contact trees
  cs_get_contacts_list: "",
  cs_get_common_contacts_list: "",
  cs_add_new_contact: "UIN=1 GroupID=2",
  cs_add_personal_contact_group: "Name=1$",
  cs_delete_id_from_personal_contacts: "ID=1",
  cs_move_personal_contact: "UIN=1 GroupIDX=2",
  cs_rename_contacts_group: "GroupIDX=1 NewName=2$",

  // Ignore lists
  cs_get_ignores_list: "",
  cs_set_custom_ignore: "UIN=1 What=2",
  cs_del_custom_ignore: "UIN=1 What=2",
  cs_add_ignore: "UIN=1 Data=2",
} satisfies CommandRows;
