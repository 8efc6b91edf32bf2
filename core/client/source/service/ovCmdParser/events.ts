/** Events that pass messages of the server and the host on to other units. */
import type { ProgressInfo, UpdateEnd, UploadFailure, UploadOptions } from "../../../modules/cmd/channelRecords.ts";
import type { CMD } from "../../../modules/cmd/cmd.ts";
import type { WebinarAction } from "../../../modules/ovtools/media/webinarState.ts";
import type { ServerMessages } from "../serverMessages/index.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    // Conversation view
    showUserGeoposition(): void;
    on_sc_integrations(integrations: ServerMessages[typeof CMD.sc_integrations]): void;

    // Audio and video calls and conferences
    resetStartOrphans(): void;
    media_conf_leave(who: ServerMessages[typeof CMD.sc_media_conf_leave]): void;
    media_conf_user_joined(who: ServerMessages[typeof CMD.sc_media_conf_user_joined]): void;
    media_conf_broadcast(message: ServerMessages[typeof CMD.sc_media_conf_broadcast]): void;
    webinar_action(action: WebinarAction): void;
    sc_media_call(call: ServerMessages[typeof CMD.sc_media_call]): void;
    sc_media_call_start_ok(call: ServerMessages[typeof CMD.sc_media_call_start_ok]): void;
    sc_media_call_accept(call: ServerMessages[typeof CMD.sc_media_call_accept]): void;
    sc_media_call_reject(call: ServerMessages[typeof CMD.sc_media_call_reject]): void;
    sc_media_call_close(call: ServerMessages[typeof CMD.sc_media_call_close]): void;
    sc_media_call_error(call: ServerMessages[typeof CMD.sc_media_call_error]): void;
    sc_media_call_busy(call: ServerMessages[typeof CMD.sc_media_call_busy]): void;
    sc_media_ready(call: ServerMessages[typeof CMD.sc_media_ready]): void;
    sc_media_offer(call: ServerMessages[typeof CMD.sc_media_offer]): void;
    sc_media_answer(call: ServerMessages[typeof CMD.sc_media_answer]): void;
    sc_media_ice_candidate(call: ServerMessages[typeof CMD.sc_media_ice_candidate]): void;
    sc_media_change_settings(call: ServerMessages[typeof CMD.sc_media_change_settings]): void;
    sc_media_incoming_call_missed(call: ServerMessages[typeof CMD.sc_media_incoming_call_missed]): void;
    sc_media_incoming_call_accepted_by_another_cid(): void;
    sc_media_conf(conference: ServerMessages[typeof CMD.sc_media_conf]): void;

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
    changeUserProfile(settings: ServerMessages[typeof CMD.sc_apply_client_settings]): void;
    onReceiveBroadcast(broadcasts: ServerMessages[typeof CMD.sc_broadcast]): void;
    closeReceiveBroadcast(): void;
    closeKanban(): void;
    closeAdmin(): void;
    closeForum(): void;
    openKanbanUrl(url: string): void;
    openForumUrl(url: string): void;
    DownloadClientUpdate(server: { ID?: string; PortNode?: number | string; HTTPS?: boolean }): void;
    updateDownloaded(update: UpdateEnd): void;
    LogsChunk(chunk: unknown): void;
  }
}
