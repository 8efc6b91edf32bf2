import type { CommandRows } from "./rows.ts";

/** Administration of the server itself. */
export const admServerRows = {
  // Server information, options and maintenance
  cs_adm_get_server_info: "",
  cs_adm_get_server_options: "",
  cs_adm_set_server_options: "1",
  cs_adm_get_custom_options: "OptionsFields=1",
  cs_adm_set_custom_options: "1",
  cs_adm_get_server_net_interfaces: "",
  cs_adm_check_ports: "1",
  cs_adm_check_smtp: "",
  cs_adm_make_backup_server_db: "",
  cs_adm_remove_all_logs: "",
  cs_adm_return_server_to_zero_state: "",
  cs_adm_restart_server_services: "Orvane=1 WEB=2 FTP=3",
  cs_adm_get_update_packet_data: "",
  cs_adm_upload_update_packet: "FileName_win32=1",
  cs_adm_change_orvane_server: "Immediately=1 UINS=2 IP1=3 Port1=4 IP2=5 Port2=6 ServName=7 Desc=8 Pass=9",

  // Domain directory and domain logins
  cs_adm_get_ad_options: "",
  cs_adm_save_ad_options: "Host=1 Port=2 Base=3 UseSSL=4 UserName=5",
  cs_adm_get_ad_users_list: "Host=1 Port=2 Base=3 UseSSL=4 UserName=5 UserPassword=6 Attributes=7 WhoShow=8",
  cs_adm_import_ad_users: "1",
  cs_adm_get_check_domains_list: "",
  cs_adm_add_check_domain: "Domain=1 Host=2 Port=3 Secured=4",
  cs_adm_delete_check_domain: "Domain=1",

  // Server scripts
  cs_adm_get_script: "ID=1",
  cs_adm_get_script_info: "ID=1",
  cs_adm_get_script_event_states: "",
  cs_adm_script_create: "ScriptName=1 Event=2",
  cs_adm_script_save: "ID=1 ScriptSource=2",
  cs_adm_script_delete: "ID=1",
  cs_adm_script_onoff: "ID=1 Enabled=2",
  cs_adm_script_check_syntax: "ScriptSource=1 ScriptName=2",
  cs_adm_script_run: "ID=1 ScriptSource=2",

  // Client plugins, client option presets and integrations
  cs_adm_get_allowed_and_blocked_plugins: "",
  cs_adm_add_allowed_or_blocked_plugins: "Name=1 Where=2",
  cs_adm_delete_allowed_or_blocked_plugin: "Name=1 Where=2",
  cs_adm_get_client_options_presets: "",
  cs_adm_create_client_options_preset: "Name=1 Body=2",
  cs_adm_update_client_options_preset: "ID=1 Body=2",
  cs_adm_del_client_options_preset: "ID=1",
  cs_adm_apply_roles_to_options_presets: "1",
  cs_adm_get_integration_tool_options: "name=1",
  cs_adm_set_integration_tool_options: "1",
  cs_adm_get_integration_telegram_users: "",
  cs_adm_integration_telegram_modify_user: "user_id=1 active=2 orvane_uin=3",
  cs_adm_integration_telegram_delete_user: "user_id=1",
  cs_adm_integration_telegram_clear_users_list: "",
  cs_integration_icq_send_message: "User=1 Msg=2",
} satisfies CommandRows;
