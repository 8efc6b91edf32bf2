/** Events about transfers, in a module of their own for views that load the manager lazily. */
export const uploadEvents = [
  "on_file_upload_prepare_start",
  "on_file_upload_prepare_progress",
  "on_file_check_exist",
  "on_file_upload_progress",
  "on_file_upload_complete",
  "on_file_upload_error",
] as const;

export const transferEvents = [
  ...uploadEvents,
  "on_file_download_start",
  "on_file_download_progress",
  "on_file_download_complete",
  "on_file_download_aborted",
  "on_file_download_failed",
] as const;
