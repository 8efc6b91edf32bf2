/** Counters of the usage statistics, in the order in which the server expects them. */
export const usageCounters = [
  // Calls: number, duration
  ...["n_voice", "n_video", "l_voice", "l_video"],
  // Message contents
  ...["n_msg_img", "n_msg_smile", "n_msg_conf_link", "n_msg_local_net_link", "n_msg_user_link"],
  ...["n_msg_font", "n_msg_action", "n_msg_myfiles", "n_msg_publicfiles"],
  // Conferences
  ...["n_conf_msg", "n_conf_create", "n_conf_enter", "n_conf_invites"],
  // Messages by type
  ...["n_priv_msg", "n_pers_msg", "n_alert_msg", "n_brdcst_msg", "n_bbs"],
  // Files
  ...["n_file", "n_file_offline", "n_file_exp", "n_file_drag", "n_file_ctrlc", "n_file_direct", "n_file_serv"],
  // Opened views
  ...["n_ohis", "n_opr", "n_vpr", "n_omyf", "n_opf"],
  // Ignore list
  ...["n_ign_view", "n_ign_add", "n_ign_del", "n_ign_mod"],
  // Private access and transfers
  ...["n_opriv", "n_frcvd", "n_ocomp"],
  // Contact list
  ...["n_cexp", "n_cimp", "n_creategrp", "n_delgrp", "n_addcnt", "n_rengrp", "n_delcnt"],
  // Administration
  ...["adm_ban", "adm_kick", "adm_disconnect", "adm_halt", "adm_blockuin", "adm_block_ip", "adm_block_mac"],
  ...["adm_ren_conf", "adm_set_topic"],
  // Settings and tools
  ...["n_state", "n_opt", "n_cons", "n_hlp"],
  // Accounts manager
  ...["n_accmng", "n_accmng_enter", "n_accmng_recall", "n_accmng_newuser"],
  // Search
  ...["n_fnd", "n_fnd_ext"],
  // Services
  ...["n_srv_spell", "n_srv_ctrlspace", "n_srv_beep", "n_srv_stayontop", "n_srv_transp", "n_srv_fastmsg"],
  "n_srv_block",
];
