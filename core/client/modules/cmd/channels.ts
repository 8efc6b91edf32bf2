import type {
  AutoconnectRecord,
  BundleDownload,
  ClientInformation,
  ClientSettings,
  DirectAcceptance,
  DirectTransfer,
  DownloadFile,
  FileOnDisk,
  Flag,
  FtpEntry,
  HashedFile,
  HostError,
  ListedFile,
  ListId,
  Numeric,
  OfferedContent,
  OfferedFile,
  ProgressInfo,
  QrLogin,
  ServerEntry,
  ServerPorts,
  ServerValues,
  UpdateEnd,
  UploadFailure,
  UploadOptions,
  UserKey,
  WebServices,
  WindowSettings,
  WindowState,
} from "./channelRecords.ts";
import { ECMD } from "./ecmd.ts";
import type { PluginEnvelope } from "./pluginMsg.ts";

/**
 * The signature of every command that the page can send to the host. `askHost` waits for the result, `tellHost`
 * doesn't. Commands run concurrently. The host also handles a few that the page never sends.
 */
export interface HostCommands {
  // Saved servers
  /** Returns the servers that are already known, and starts the search for others on the local network. */
  [ECMD.ce_get_server_list](): Record<string, ServerEntry>;
  /** Fails if no chat server answers at that address. */
  [ECMD.ce_test_server_ip](host: string, port: Numeric): string;
  [ECMD.ce_add_server](...values: ServerValues): { ServerID: number; ID: string };
  [ECMD.ce_modify_server](...values: [...Required<ServerValues>, rowId: Numeric]): void;
  [ECMD.ce_del_server](rowId: Numeric): void;

  // Settings, language and the remembered login
  [ECMD.ce_set_language](language: string): void;
  [ECMD.ce_get_client_settings](): ClientSettings;
  [ECMD.ce_set_client_settings](settings: WindowSettings): void;
  [ECMD.ce_save_autoconnect_server](
    password: string,
    remember: Flag,
    serverPassword: string,
    uin: UserKey,
    login: string | null | undefined,
  ): void;
  [ECMD.ce_load_autoconnect_server](): AutoconnectRecord;

  // Values that the page stores in the profile
  [ECMD.ce_storage_get](server: ListId, uin: UserKey, name: string): unknown;
  /** `more` takes further names and values. All of them are stored in one transaction. */
  [ECMD.ce_storage_save](server: ListId, uin: UserKey, name: string, value: unknown, ...more: unknown[]): void;
  [ECMD.ce_storage_remove](server: ListId, uin: UserKey, name: string): void;
  [ECMD.ce_statistics_get](server: ListId, uin: UserKey): unknown;
  [ECMD.ce_statistics_save](server: ListId, uin: UserKey, counters: Record<string, unknown>): void;
  [ECMD.ce_profile_get](server: ListId, uin: UserKey): { profile: unknown; change_id: Numeric | null };
  [ECMD.ce_profile_save](server: ListId, uin: UserKey, changeId: Numeric, profile: unknown): void;
  [ECMD.ce_profile_remove](server: ListId, uin: UserKey): void;
  /** Returns the stored list as JSON, or an empty text. */
  [ECMD.ce_history_get_dialogs](): string;
  /** Adds entries to the stored list. */
  [ECMD.ce_history_set_dialogs](entries: Record<string, unknown>): void;
  [ECMD.ce_history_remove_dialogs](): void;
  [ECMD.ce_clear_local_storage](): void;

  // Window and desktop
  [ECMD.ce_quit_from_program](): void;
  [ECMD.ce_restart_client](): void;
  [ECMD.ce_hide_program](): void;
  [ECMD.ce_hide_window](): void;
  [ECMD.ce_hide_or_close_by_x](closeQuits: boolean): void;
  [ECMD.ce_set_title](title: string): void;
  [ECMD.ce_toggle_min_max](maximize?: boolean): void;
  [ECMD.ce_toggle_kiosk](on: boolean): void;
  [ECMD.ce_set_window_state](state: WindowState): void;
  [ECMD.ce_get_window_state](state: WindowState): void;
  /** The window only takes the keyboard focus if `byUser` is set. */
  [ECMD.ce_show_on_top](stay?: boolean, isBroadcast?: boolean, byUser?: boolean): void;
  [ECMD.ce_disable_always_on_top](): void;
  [ECMD.ce_content_protection](screenshotsAllowed: boolean): void;
  [ECMD.ce_open_dev_tool](): void;
  [ECMD.ce_show_notify](title: string, text: string, itemID: string, noBlink?: boolean): void;
  /** Hides the notification of one dialog, or the current one if no ID is given. */
  [ECMD.ce_hide_notify](itemID?: string): void;
  [ECMD.ce_break_blink](): void;
  [ECMD.ce_set_badge_count](count: number): void;
  /** Returns whether the operating system lets the client use the device. */
  [ECMD.ce_grant_access_media](device: string): boolean;
  [ECMD.ce_console_log](kind: string, text: string): void;
  [ECMD.ce_get_clipboard_files_list](): void;
  [ECMD.ce_special_link_user_info](user?: unknown): void;

  // Session with the chat server
  [ECMD.ce_login_finish](autoAwayMinutes?: Numeric): void;
  [ECMD.ce_client_disconnected](): void;
  [ECMD.ce_drop_connect](): void;
  /** Returns whether the chat server answers within a few seconds. If it doesn't, the host closes the connection. */
  [ECMD.ce_probe_connection](): boolean;
  [ECMD.ce_web_services_info](services?: WebServices): void;
  [ECMD.ce_server_ports](ports: ServerPorts): void;
  [ECMD.ce_get_ov_client_info](): ClientInformation & { serverHWID: string };
  [ECMD.ce_encode_qrcode_json](login: QrLogin): [payload: string, serverId: string | undefined];
  [ECMD.ce_open_ftp_url](url: string): void;
  [ECMD.ce_check_update](): { available: boolean; version: string | null };

  // Logs
  /** Returns the first and the last day that have logs, as "yyyy.mm.dd". */
  [ECMD.ce_get_logs_list](): { minDate: string; maxDate: string };
  /**
   * Returns the part of a day's log that ends at the offset `end`, by default at the end of the log. Null if there is
   * none.
   */
  [ECMD.ce_get_logs_files](day: number, end?: number): { text: string; start: number } | null;
  [ECMD.ce_open_logs_folder](): void;

  // The server's file area (FTP)
  [ECMD.ce_ftp_login](login: string, password: string): void;
  [ECMD.ce_ftp_quit](): void;
  [ECMD.ce_ftp_list](path: string): FtpEntry[];
  /** Returns false if the user cancelled the download. */
  [ECMD.ce_ftp_download](path: string, name: string, size: Numeric): boolean;
  [ECMD.ce_ftp_abort](): void;

  // Downloads and uploads
  [ECMD.ce_file_download_url](url: string, file: DownloadFile, automatic?: boolean): void;
  [ECMD.ce_file_download_abort](rayID?: string): void;
  [ECMD.ce_file_open_or_download](url: string, file: DownloadFile): void;
  /** Returns false if there was nothing to show. */
  [ECMD.ce_file_open_in_folder](hash: string, uin: UserKey, path?: string): boolean;
  [ECMD.ce_file_open_folder](path: string): void;
  [ECMD.ce_file_upload_start](paths: string | string[], options: UploadOptions): void;
  [ECMD.ce_file_upload_abort](owner?: string): void;
  [ECMD.ce_file_upload_prepare_abort](owner?: string): void;
  [ECMD.ce_file_check_exist](exists: boolean, options: UploadOptions): void;
  /**
   * Returns the files and folders, each followed by its content. `ce_file_upload_abort` with the same owner cancels it.
   */
  [ECMD.ce_bundlefiles_list](places: readonly string[], owner: string): ListedFile[];
  /** Returns the hash of each file, or an empty text if it can't be read. Cancelled like `ce_bundlefiles_list`. */
  [ECMD.ce_bundlefiles_hash](files: FileOnDisk[], owner: string): string[];
  /** Returns for each file whether the server has confirmed it. Cancelled like `ce_bundlefiles_list`. */
  [ECMD.ce_bundlefiles_upload](files: HashedFile[], owner: string): boolean[];
  /**
   * Appends data that exists only in the page, such as a pasted image, to a temporary file. The first call creates the
   * file, later ones pass its path.
   */
  [ECMD.ce_lent_file_add](piece: Uint8Array, name: string, path?: string): FileOnDisk;
  [ECMD.ce_lent_file_drop](path: string): void;
  /** A retry with the same `owner` resumes the failed download. */
  [ECMD.ce_bundlefiles_download](bundle: BundleDownload, owner: string): void;
  [ECMD.ce_bundlefiles_show_in_folder](path: string): void;
  [ECMD.ce_get_user_folder](uin: UserKey, displayName: string): string;
  [ECMD.ce_file_set_new_folder_for_user](currentFolder: string): string;

  // Direct transfers between users
  /** `folders`: choose folders instead of files. */
  [ECMD.ce_file_direct_upload_prepare](uin: UserKey, fromClipboard?: boolean, folders?: boolean): void;
  /** Resolves after the last file. */
  [ECMD.ce_file_direct_upload_start](acceptance: DirectAcceptance): void;
  [ECMD.ce_file_direct_upload_abort](): void;
  [ECMD.ce_file_direct_upload_complete](): void;
  /** Files that aren't in `offered` are refused. */
  [ECMD.ce_file_direct_receive_start](
    uin: UserKey,
    folder: string,
    offered: OfferedContent,
  ): { port: Numeric; interfaces: string };
  [ECMD.ce_start_ftp_server](): void;
  [ECMD.ce_stop_ftp_server](): void;
  /** Returns whether the user was expected. `unlessHere`: do nothing if the user is already connected. */
  [ECMD.ce_remove_ftp_user](uin: UserKey, unlessHere?: boolean): boolean;

  // Recordings
  [ECMD.ce_chunk_media](data: Uint8Array, name: string, type: string, folder?: string): void;
  [ECMD.ce_finish_media](name?: string): void;

  [ECMD.ce_plugin_msg](envelope: PluginEnvelope): void;
}

/**
 * Every message that the host sends to the page unasked, on "ec_CMD", with the type of its data. `undefined` stands for
 * a message without data.
 */
export interface HostMessages {
  /** A background task failed whose command had already returned. */
  [ECMD.ec_error]: HostError;

  /** The known servers. Sent again when another one is found on the local network. */
  [ECMD.ec_get_server_list]: Record<string, ServerEntry>;

  [ECMD.ec_open_dialog]: { itemID: string };
  [ECMD.ec_close_program]: undefined;
  [ECMD.ec_logout]: undefined;
  [ECMD.ec_enter_to_idle]: undefined;
  [ECMD.ec_quit_from_idle]: undefined;
  /** `notify` is set when the window gained or lost the focus. */
  [ECMD.ec_main_window_state]: { state: WindowState; notify?: boolean };

  [ECMD.ec_drop_connect]: undefined;
  [ECMD.ec_system_suspend]: undefined;
  [ECMD.ec_system_resume]: undefined;
  /** URLs in the server's own web services. */
  [ECMD.ec_open_local_kanban]: string;
  [ECMD.ec_open_local_forum]: string;

  [ECMD.ec_download_update]: { ID?: string; PortNode?: Numeric; HTTPS?: boolean };
  [ECMD.ec_update_downloaded]: UpdateEnd;

  [ECMD.ec_file_download_start]: [rayID: string, kind: "http" | "ftp", path?: string, owner?: string];
  [ECMD.ec_file_download_progress]: ProgressInfo;
  [ECMD.ec_file_download_complete]: string;
  [ECMD.ec_file_download_aborted]: string;
  /** The URL that the server doesn't know. */
  [ECMD.ec_file_download_file_not_found]: string;
  [ECMD.ec_file_upload_prepare_start]: UploadOptions;
  [ECMD.ec_file_upload_prepare_progress]: { percent: Numeric; owner?: string | undefined };
  [ECMD.ec_file_check_exist]: { info: UploadOptions };
  [ECMD.ec_file_upload_start]: UploadOptions;
  [ECMD.ec_file_upload_progress]: ProgressInfo;
  [ECMD.ec_file_upload_complete]: UploadOptions;
  [ECMD.ec_file_upload_aborted]: UploadOptions;
  [ECMD.ec_file_upload_error]: UploadFailure;
  [ECMD.ec_bundlefiles_downloaded]: { BundleID: string; Root: string };

  [ECMD.ec_file_direct_upload_start]: DirectTransfer;
  [ECMD.ec_file_direct_upload_progress]: ProgressInfo;
  [ECMD.ec_file_direct_upload_complete]: DirectTransfer;
  [ECMD.ec_file_direct_receive_client_disconnected]: {
    UIN: Numeric;
    allOK: boolean;
    /** The files that were received. */
    files: readonly OfferedFile[];
  };

  [ECMD.ec_plugin_msg]: PluginEnvelope;
}

export type HostArguments<C extends keyof HostCommands> = Parameters<HostCommands[C]>;
export type HostAnswer<C extends keyof HostCommands> = ReturnType<HostCommands[C]>;

export type HostCommand = { [C in keyof HostCommands]: [code: C, ...args: HostArguments<C>] }[keyof HostCommands];
export type HostMessage = {
  [C in keyof HostMessages]: undefined extends HostMessages[C] ? [code: C] : [code: C, data: HostMessages[C]];
}[keyof HostMessages];
