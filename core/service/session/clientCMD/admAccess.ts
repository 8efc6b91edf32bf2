import type { CommandRows } from "./rows.ts";

/** Administration of access lists, forbidden names, filters and bans. */
export const admAccessRows = {
  // Addresses and MAC addresses
  cs_adm_get_allow_ip_list: "",
  cs_adm_add_new_ip_to_allow_list: 'IP=1 Comment=2 ClientType=3|"common"',
  cs_adm_delete_allow_ip: "IP=1 ClientType=2",
  cs_adm_clear_allow_ip_list: "",
  cs_adm_get_blocked_ip_list: "",
  cs_adm_add_ip_to_block_list: 'IP=1 Comment=2 ClientType=3|"common"',
  cs_adm_delete_blocked_ip: 'IP=1 ClientType=2|"common"',
  cs_adm_clear_blocked_ip_list: "",
  cs_adm_get_blocked_mac_list: "",
  cs_adm_add_mac_to_block_list: "MAC=1 Comment=2",
  cs_adm_delete_blocked_mac: "MAC=1",
  cs_adm_clear_blocked_mac_list: "",

  // Denied nicks and conference names
  cs_adm_get_deny_nicks_list: "",
  cs_adm_add_deny_nick: "Nick=1",
  cs_adm_delete_deny_nick: "Nick=1",
  cs_adm_clear_deny_nicks_list: "",
  cs_adm_get_deny_conf_list: "",
  cs_adm_add_deny_conf: "ConfName=1",
  cs_adm_delete_deny_conf: "ConfName=1",
  cs_adm_clear_deny_conf_list: "",

  // Bad-word filter
  cs_adm_get_bad_words_filters_data: "",
  cs_adm_set_bad_words_filter_data: "1",
  cs_adm_get_bad_words_list: "",
  cs_adm_add_bad_word_to_filters: "BadWord=1",
  cs_adm_del_bad_word_from_filters: "BadWord=1",
  cs_adm_clear_bad_words_list: "",
  cs_adm_load_badwords_except_confs: "",
  cs_adm_add_badwords_except_conf: "ConfName=1",
  cs_adm_del_badwords_except_conf: "ConfName=1",
  cs_adm_clear_badwords_except_confs: "",

  // Flood filter and bans
  cs_adm_get_antiflood_filter_data: "",
  cs_adm_set_antiflood_filter_data: "1",
  cs_adm_get_flood_except_users_list: "",
  cs_adm_modify_flood_except_users: "UsersList=1",
  cs_adm_get_bans_list: "",
  cs_adm_del_bans: "IDList=1",
} satisfies CommandRows;
