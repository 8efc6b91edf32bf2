import type {
  AutoconnectRecord,
  BundleDownload,
  ClientInformation,
  ClientSettings,
  DirectAcceptance,
  DirectTransfer,
  DownloadFile,
  Flag,
  FtpEntry,
  HostError,
  ListId,
  Numeric,
  ProbeFailure,
  ProgressInfo,
  QrLogin,
  ServerEntry,
  ServerPorts,
  ServerValues,
  UploadOptions,
  UserKey,
  WebServices,
  WindowSettings,
  WindowState,
} from "./channelRecords.ts";
import { ECMD } from "./ecmd.ts";
import type { PluginEnvelope } from "./pluginMsg.ts";

/** Every command that the page can give the host, with the arguments that follow its code on "ce_CMD". */
export interface HostCommands {
  // Saved servers
  [ECMD.ce_get_server_list]: [];
  [ECMD.ce_test_server_ip]: [host: string, port: Numeric];
  [ECMD.ce_add_server]: [...ServerValues, unused?: unknown];
  [ECMD.ce_modify_server]: [...Required<ServerValues>, rowId: Numeric];
  [ECMD.ce_del_server]: [rowId: Numeric];

  // Settings, language and the remembered login
  [ECMD.ce_set_language]: [language: string];
  [ECMD.ce_get_client_settings]: [];
  [ECMD.ce_set_client_settings]: [settings: WindowSettings];
  [ECMD.ce_save_autoconnect_server]: [
    password: string,
    remember: Flag,
    serverPassword: string,
    uin: UserKey,
    login: string | null | undefined,
  ];
  [ECMD.ce_load_autoconnect_server]: [];

  // Values that the page keeps in the profile
  [ECMD.ce_storage_get]: [server: ListId, uin: UserKey, name: string];
  /** More names and values may follow: they are stored together with the first, or none of them is. */
  [ECMD.ce_storage_save]: [server: ListId, uin: UserKey, name: string, value: unknown, ...more: unknown[]];
  [ECMD.ce_storage_remove]: [server: ListId, uin: UserKey, name: string];
  [ECMD.ce_statistics_get]: [server: ListId, uin: UserKey, name: string];
  [ECMD.ce_statistics_save]: [server: ListId, uin: UserKey, name: string, counters: Record<string, unknown>];
  [ECMD.ce_profile_get]: [server: ListId, uin: UserKey];
  [ECMD.ce_profile_save]: [server: ListId, uin: UserKey, changeId: Numeric, profile: unknown];
  [ECMD.ce_profile_remove]: [server: ListId, uin: UserKey];
  [ECMD.ce_history_get_dialogs]: [];
  [ECMD.ce_history_set_dialogs]: [
    server: ListId,
    uin: UserKey,
    name: string,
    entries: Record<string, unknown> | string,
  ];
  [ECMD.ce_history_remove_dialogs]: [];
  [ECMD.ce_clear_local_storage]: [];

  // The window and the desktop around it
  [ECMD.ce_quit_from_program]: [];
  [ECMD.ce_restart_client]: [];
  [ECMD.ce_hide_program]: [];
  [ECMD.ce_hide_window]: [];
  [ECMD.ce_hide_or_close_by_x]: [closeQuits: boolean];
  [ECMD.ce_set_title]: [title: string];
  [ECMD.ce_toggle_min_max]: [maximize?: boolean];
  [ECMD.ce_toggle_kiosk]: [on: boolean];
  [ECMD.ce_set_window_state]: [state: WindowState];
  [ECMD.ce_get_window_state]: [state: WindowState];
  [ECMD.ce_show_on_top]: [stay?: boolean, isBroadcast?: boolean];
  [ECMD.ce_disable_always_on_top]: [];
  [ECMD.ce_content_protection]: [screenshotsAllowed: boolean];
  [ECMD.ce_open_dev_tool]: [];
  [ECMD.ce_show_notify]: [title: string, text: string, itemID: string, noBlink?: boolean];
  [ECMD.ce_hide_notify]: [];
  [ECMD.ce_break_blink]: [];
  [ECMD.ce_set_badge_count]: [count: number];
  [ECMD.ce_grant_access_media]: [device: string];
  [ECMD.ce_console_log]: [kind: string, text: string];
  [ECMD.ce_get_clipboard_files_list]: [];
  [ECMD.ce_special_link_user_info]: [user?: unknown];

  // The session with the chat server
  [ECMD.ce_login_finish]: [autoAwayMinutes?: Numeric];
  [ECMD.ce_client_disconnected]: [];
  [ECMD.ce_drop_connect]: [];
  [ECMD.ce_web_services_info]: [services?: WebServices];
  [ECMD.ce_server_ports]: [ports: ServerPorts];
  [ECMD.ce_get_ov_client_info]: [];
  [ECMD.ce_encode_qrcode_json]: [login: QrLogin];
  [ECMD.ce_open_ftp_url]: [url: string];
  [ECMD.ce_check_update]: [requestId: Numeric];

  // Logs
  [ECMD.ce_get_logs_list]: [];
  [ECMD.ce_get_logs_files]: [from: Date | Numeric, to: Date | Numeric];
  [ECMD.ce_open_logs_folder]: [];

  // The server's file area
  [ECMD.ce_ftp_login]: [login: string, password: string];
  [ECMD.ce_ftp_quit]: [];
  [ECMD.ce_ftp_list]: [path: string];
  [ECMD.ce_ftp_download]: [path: string, name: string, size: Numeric];
  [ECMD.ce_ftp_abort]: [];

  // Downloads and uploads
  [ECMD.ce_file_download_url]: [url: string, file: DownloadFile, automatic?: boolean];
  [ECMD.ce_file_download_abort]: [];
  [ECMD.ce_file_open_or_download]: [url: string, file: DownloadFile];
  [ECMD.ce_file_open_in_folder]: [hash: string, uin: UserKey, path?: string];
  [ECMD.ce_file_open_folder]: [path: string];
  [ECMD.ce_file_upload_start]: [paths: string | string[], options: UploadOptions];
  [ECMD.ce_file_upload_abort]: [];
  [ECMD.ce_file_upload_prepare_abort]: [];
  [ECMD.ce_file_check_exist]: [exists: boolean, options: UploadOptions];
  [ECMD.ce_bundlefiles_download]: [bundle: BundleDownload];
  [ECMD.ce_bundlefiles_show_in_folder]: [path: string];
  [ECMD.ce_get_user_folder]: [uin: UserKey, displayName: string];
  [ECMD.ce_file_set_new_folder_for_user]: [currentFolder: string];

  // Files straight from user to user
  /** `folders`: whether to choose folders in place of files. */
  [ECMD.ce_file_direct_upload_prepare]: [uin: UserKey, fromClipboard?: boolean, folders?: boolean];
  [ECMD.ce_file_direct_upload_start]: [acceptance: DirectAcceptance];
  [ECMD.ce_file_direct_upload_abort]: [];
  [ECMD.ce_file_direct_upload_complete]: [];
  /** `sizes`: of the offered files, by their paths. */
  [ECMD.ce_file_direct_receive_start]: [uin: UserKey, folder: string, sizes?: Record<string, number>];
  [ECMD.ce_start_ftp_server]: [];
  [ECMD.ce_stop_ftp_server]: [];
  [ECMD.ce_remove_ftp_user]: [uin: UserKey];

  // Recordings
  [ECMD.ce_chunk_media]: [data: Uint8Array, name: string, type: string, folder?: string];
  [ECMD.ce_finish_media]: [name?: string];

  [ECMD.ce_plugin_msg]: [envelope: PluginEnvelope];
}

/** Every message of the host on "ec_CMD", with the data that follows its code; `undefined` for the code alone. */
export interface HostMessages {
  /** The plain acknowledgement of a command. */
  [ECMD.ec_complete_command]: { Cmd: keyof HostCommands };
  [ECMD.ec_error]: HostError;

  [ECMD.ec_get_server_list]: Record<string, ServerEntry>;
  [ECMD.ec_test_server_ip]: [error: ProbeFailure | null, result?: string];
  [ECMD.ec_server_added]: { ServerID: number; ID: string };
  [ECMD.ec_server_saved]: undefined;

  [ECMD.ec_get_client_settings]: ClientSettings;
  [ECMD.ec_load_autoconnect_server]: AutoconnectRecord;

  [ECMD.ec_storage_get]: { data: unknown; name: string };
  [ECMD.ec_statistics_get]: { data: unknown; name: string };
  [ECMD.ec_profile_get]: { profile: unknown; change_id: Numeric | null };
  /** The stored list as JSON text, or the empty text. */
  [ECMD.ec_history_get_dialogs]: string;

  [ECMD.ec_open_dialog]: { itemID: string };
  [ECMD.ec_close_program]: undefined;
  [ECMD.ec_logout]: undefined;
  [ECMD.ec_enter_to_idle]: undefined;
  [ECMD.ec_quit_from_idle]: undefined;
  /** `notify` comes with a gained or lost focus. */
  [ECMD.ec_main_window_state]: { state: WindowState; notify?: boolean };
  [ECMD.ec_grant_access_media]: { type: string; res: boolean };

  [ECMD.ec_drop_connect]: undefined;
  [ECMD.ec_system_suspend]: undefined;
  [ECMD.ec_system_resume]: undefined;
  [ECMD.ec_get_ov_client_info]: ClientInformation & { serverHWID: string };
  [ECMD.ec_encode_qrcode_json]: [payload: string, serverId: string | undefined];
  /** Addresses in the server's own web services. */
  [ECMD.ec_open_local_kanban]: string;
  [ECMD.ec_open_local_forum]: string;

  [ECMD.ec_download_update]: { PortNode?: Numeric; HTTPS?: boolean };
  [ECMD.ec_check_update]: { requestID: Numeric; available: boolean; version: string };
  [ECMD.ec_update_downloaded]: { ok: boolean };

  /** First and last day that have logs, as "yyyy.mm.dd". */
  [ECMD.ec_get_logs_list]: { minDate: string; maxDate: string };
  /** Start of a day in milliseconds, and the log of that day. */
  [ECMD.ec_get_logs_files]: Record<string, string>;

  [ECMD.ec_ftp_list]: FtpEntry[];

  [ECMD.ec_file_download_start]: [rayID: string, kind: "http"] | [rayID: string, kind: "ftp", path: string];
  [ECMD.ec_file_download_progress]: ProgressInfo;
  [ECMD.ec_file_download_complete]: string;
  [ECMD.ec_file_download_aborted]: string;
  /** The address that the server does not know. */
  [ECMD.ec_file_download_file_not_found]: string;
  [ECMD.ec_file_upload_prepare_start]: undefined;
  [ECMD.ec_file_upload_prepare_progress]: { percent: Numeric };
  [ECMD.ec_file_check_exist]: { info: UploadOptions };
  [ECMD.ec_file_upload_start]: undefined;
  [ECMD.ec_file_upload_progress]: ProgressInfo;
  [ECMD.ec_file_upload_complete]: UploadOptions;
  [ECMD.ec_file_upload_aborted]: undefined;
  /** `owner`: whose upload it was, when not that of a file for the server. */
  [ECMD.ec_file_upload_error]: { code: number; msg: string; owner?: "direct" };
  [ECMD.ec_bundlefiles_downloaded]: { BundleID: string; Root: string };
  [ECMD.ec_get_user_folder]: string;
  [ECMD.ec_file_set_new_folder_for_user]: string;

  [ECMD.ec_file_direct_upload_start]: DirectTransfer;
  [ECMD.ec_file_direct_upload_progress]: ProgressInfo;
  [ECMD.ec_file_direct_upload_complete]: DirectTransfer;
  [ECMD.ec_file_direct_receive_start]: { port: Numeric; interfaces: string };
  [ECMD.ec_file_direct_receive_client_disconnected]: { UIN: Numeric; allOK: boolean };

  [ECMD.ec_plugin_msg]: PluginEnvelope;
}

export type HostCommand = { [C in keyof HostCommands]: [code: C, ...args: HostCommands[C]] }[keyof HostCommands];
export type HostMessage = {
  [C in keyof HostMessages]: undefined extends HostMessages[C] ? [code: C] : [code: C, data: HostMessages[C]];
}[keyof HostMessages];

/**
 * The message that answers a command. Its data goes to the oldest callback that waits for the command, and to nobody
 * else. Every other command is acknowledged (below) or only has an effect.
 */
export const hostReplies = {
  [ECMD.ce_add_server]: ECMD.ec_server_added,
  [ECMD.ce_modify_server]: ECMD.ec_server_saved,
  [ECMD.ce_get_client_settings]: ECMD.ec_get_client_settings,
  [ECMD.ce_load_autoconnect_server]: ECMD.ec_load_autoconnect_server,
  [ECMD.ce_storage_get]: ECMD.ec_storage_get,
  [ECMD.ce_statistics_get]: ECMD.ec_statistics_get,
  [ECMD.ce_get_ov_client_info]: ECMD.ec_get_ov_client_info,
  [ECMD.ce_ftp_list]: ECMD.ec_ftp_list,
  [ECMD.ce_history_get_dialogs]: ECMD.ec_history_get_dialogs,
  [ECMD.ce_get_logs_list]: ECMD.ec_get_logs_list,
  [ECMD.ce_get_user_folder]: ECMD.ec_get_user_folder,
  [ECMD.ce_get_logs_files]: ECMD.ec_get_logs_files,
  [ECMD.ce_file_set_new_folder_for_user]: ECMD.ec_file_set_new_folder_for_user,
  [ECMD.ce_file_direct_receive_start]: ECMD.ec_file_direct_receive_start,
  [ECMD.ce_profile_get]: ECMD.ec_profile_get,
  [ECMD.ce_encode_qrcode_json]: ECMD.ec_encode_qrcode_json,
} as const satisfies Partial<Record<keyof HostCommands, keyof HostMessages>>;

/** Answers that are news for the whole page: their handlers see them first, then pass them to the waiting callback. */
export const announcedReplies = {
  [ECMD.ce_get_server_list]: ECMD.ec_get_server_list,
  [ECMD.ce_test_server_ip]: ECMD.ec_test_server_ip,
} as const satisfies Partial<Record<keyof HostCommands, keyof HostMessages>>;

/** Commands without data of their own to answer, whose end is acknowledged with `ec_complete_command`. */
export const acknowledged: ReadonlySet<string> = new Set<keyof HostCommands>([
  ECMD.ce_del_server,
  ECMD.ce_set_client_settings,
  ECMD.ce_save_autoconnect_server,
  ECMD.ce_storage_save,
  ECMD.ce_storage_remove,
  ECMD.ce_statistics_save,
  ECMD.ce_profile_save,
  ECMD.ce_profile_remove,
  ECMD.ce_history_set_dialogs,
  ECMD.ce_history_remove_dialogs,
  ECMD.ce_ftp_login,
  ECMD.ce_ftp_quit,
]);

type Replies = typeof hostReplies & typeof announcedReplies;
/** What the callback of a command gets: the data of its reply, or nothing when the command is only acknowledged. */
export type HostAnswer<C extends keyof HostCommands> = C extends keyof Replies ? HostMessages[Replies[C]] : undefined;
