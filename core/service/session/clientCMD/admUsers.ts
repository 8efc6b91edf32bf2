import type { CommandRows } from "./rows.ts";

/** Administration of users: accounts, groups, roles, positions, operators and the common contact list. */
export const admUserRows = {
  // Accounts and profiles
  cs_adm_list_users: "Params=1 Filters=2",
  cs_adm_get_user_profile: "UIN=1",
  cs_adm_get_user_info_by_preset: "UIN=1 Preset=2",
  cs_adm_modify_user_profile: "1",
  cs_adm_create_user: 'Nick=1 Email=2 Pass=3 Filters=""',
  cs_adm_remove_user: "UINS=1",
  cs_adm_set_user_password: "UIN=1 Pass=2",
  cs_adm_check_user_pwd: "UIN=1 Pwd=2$",
  cs_adm_clear_user_foto: "UIN=1",
  cs_adm_import_users: "1",
  cs_adm_export_users_to_csv: "UINS=1 Fields=2",
  cs_adm_multiply_modify_users: "1",
  cs_adm_get_online_users_list: "",
  cs_adm_kill_users: "UINS=1",
  cs_adm_halt_users: "UINS=1",

  // Common user groups
  cs_adm_get_user_groups: "",
  cs_adm_add_new_user_group: "Name=1",
  cs_adm_get_group_users_list: "ID=1",
  cs_adm_add_users_to_group: "Users=1 ID=2",
  cs_adm_remove_users_from_group: "Users=1 ID=2",
  cs_adm_rename_group_of_users: "ID=1 Name=2",
  cs_adm_delete_groups_list: "IDS=1",
  cs_adm_modify_common_user_group: "ID=1 Name=2 AccessType=3",

  // Roles (groups of rights)
  cs_adm_list_roles: "",
  cs_adm_role_add: "Name=1 ID=2|-1",
  cs_adm_role_delete: "ID=1",
  cs_adm_role_modify: "Name=1 ID=2",
  cs_adm_role_set_rights: "Rights=1 ID=2",
  cs_adm_role_users_list: "ID=1",
  cs_adm_role_apply_to_users: "UsersList=1 ID=2",

  // Job positions
  cs_adm_get_job_positions_list: "",
  cs_adm_job_positions_add: "Name=1 TeamLead=2",
  cs_adm_job_positions_modify: "ID=1 Name=2 TeamLead=3",
  cs_adm_job_positions_del: ([id]) => ({ ID: String(id) }),
  cs_adm_job_positions_set_sequence: "SortPositions=1 Sequence=2",

  // Groups of web-support operators
  cs_adm_get_websupport_groups: "",
  cs_adm_add_websupport_group: "Name=1",
  cs_adm_rename_websupport_group: "Name=1 ID=2",
  cs_adm_delete_websupport_group: "ID=1",
  cs_adm_get_websupport_group_users: "ID=1",
  cs_adm_add_user_to_websupport_group: "UINS=1 ID=2",
  cs_adm_delete_user_from_websupport: "UINS=1",

  // Common contact list (the tree of groups and users that every user sees)
  cs_adm_get_total_contacts_list: "",
  cs_adm_tcl_add_group: "GroupName=1 ParentID=2",
  cs_adm_tcl_rename_group: "ID=1 GroupName=2",
  cs_adm_tcl_del_ids_list: "IDList=1",
  cs_adm_tcl_add_users_list_to_group: "UINS=1 GroupID=2",
  cs_adm_tcl_move_users_and_groups: "ToGroupIdx=1 GroupsIdx=2 UsersIdx=3",
  cs_adm_force_update_global_contacts: "",
} satisfies CommandRows;
