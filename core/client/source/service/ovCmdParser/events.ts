/**
 * Events that the hub sends to units whose code does not declare them yet. A unit that comes takes its own from here.
 */
import type { ProgressInfo, UploadFailure, UploadOptions } from "../../../modules/cmd/channelRecords.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    // Conversation view
    quickMessagesList(templates: Record<string, string>): void;
    showUserGeoposition(): void;
    on_sc_integrations(integrations: PlainRecord): void;

    // Calls and conferences with sound or picture
    resetStartOrphans(): void;
    stopCurrentCall(): void;
    clearUserForUID(): void;
    media_conf_leave(who: PlainRecord): void;
    media_conf_user_joined(who: PlainRecord): void;
    media_conf_broadcast(message: PlainRecord): void;
    webinar_action(action: PlainRecord): void;
    sc_media_call(call: PlainRecord): void;
    sc_media_call_start_ok(call: PlainRecord): void;
    sc_media_call_accept(call: PlainRecord): void;
    sc_media_call_reject(call: PlainRecord): void;
    sc_media_call_close(call: PlainRecord): void;
    sc_media_call_error(call: PlainRecord): void;
    sc_media_call_busy(call: PlainRecord): void;
    sc_media_ready(call: PlainRecord): void;
    sc_media_offer(call: PlainRecord): void;
    sc_media_answer(call: PlainRecord): void;
    sc_media_ice_candidate(call: PlainRecord): void;
    sc_media_change_settings(call: PlainRecord): void;
    sc_media_incoming_call_missed(call: PlainRecord): void;
    sc_media_incoming_call_accepted_by_another_cid(): void;
    sc_media_conf(conference: PlainRecord): void;

    // Files
    on_file_upload_aborted(file: UploadOptions): void;
    on_file_download_start(rayID: string, kind: "http" | "ftp", path?: string, owner?: string): void;
    on_file_download_progress(progress: ProgressInfo): void;
    on_file_download_complete(path: string): void;
    on_file_download_aborted(rayID: string): void;
    on_file_download_file_not_found(url: string): void;
    on_file_download_failed(rayID: string, problem: string): void;
    on_file_upload_prepare_start(file: UploadOptions): void;
    on_file_upload_prepare_progress(progress: { percent: number | string; owner?: string | undefined }): void;
    on_file_check_exist(file: { info: UploadOptions }): void;
    on_file_upload_start(file: UploadOptions): void;
    on_file_upload_progress(progress: ProgressInfo): void;
    on_file_upload_complete(file: UploadOptions): void;
    on_file_upload_error(error: UploadFailure): void;

    // Pages
    changeUserProfile(options: PlainRecord): void;
    onReceiveBroadcast(broadcast: unknown): void;
    closeReceiveBroadcast(): void;
    closeKanban(): void;
    closeAdmin(): void;
    closeForum(): void;
    openKanbanUrl(url: string): void;
    openForumUrl(url: string): void;
    DownloadClientUpdate(server: { PortNode?: number | string; HTTPS?: boolean }): void;
    updateDownloaded(update: { ok: boolean }): void;
    LogsChunk(chunk: unknown): void;
  }
}
