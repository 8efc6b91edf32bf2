import type { CommandRows } from "./rows.ts";

/** Checks before an upload, and direct transfers between users. */
export const fileRows = {
  // Checks and thumbnails
  cs_files_bundle_check: "1",
  cs_is_file_exists: "Hash=1 MsgType=2 FileName=3$ Where=4 Size=7 ID=5 UTCWriteTime=6",
  cs_get_image_thumbs: "Hash=1 Width=2 Height=3 FileName=4$",
  cs_get_public_ftp_info: "",

  // Direct transfers
  cs_files_request_transfer: "1",
  cs_files_transfer_accept: "UIN=1 Port=2 Interfaces=3 UncheckFiles=4 BufSize=5",
  cs_files_transfer_deny: "UIN=1",
  cs_files_transfer_request_abort: "UIN=1",
  cs_files_transfer_abort: "UIN=1",
  cs_files_transfer_progress: "UIN=1 Percents=2 TotalSize=3 CurrentCount=4 TotalCount=5 Speed=6 CurrentTransfer=7",
  cs_files_internal_sended_ok_idx: "UIN=1 FileIdx=2",
  cs_files_success_recieved: "UIN=1",
} satisfies CommandRows;
