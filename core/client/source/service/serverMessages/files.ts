/** Messages of the server about files: those stored on it, and direct transfers between users. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import {
  flag,
  hash,
  name,
  number,
  openRecordOf,
  optional,
  optionalNumber,
  raw,
  recordOf,
  text,
} from "../../../modules/ovtools/other/fields.ts";

const readPeer = recordOf({ UIN: number });

export const fileMessages = {
  [CMD.sc_file_exists]: recordOf({ Present: flag, Hash: hash, FileName: text, MsgType: number }),
  /** `Body` is a JPEG in base64. If it is empty, the file service has the picture. */
  [CMD.sc_image_thumbs]: recordOf({ Hash: hash, FileName: text, Exists: flag, Body: text }),
  [CMD.sc_files_bundle_check]: openRecordOf({ BundleID: text }),
  [CMD.sc_files_offline_exists]: openRecordOf({ UIN: number }),
  [CMD.sc_public_ftp_info]: raw,

  /** `List` holds all files in one text: see directFiles/offer.ts. */
  [CMD.sc_files_request_transfer]: recordOf({
    UIN: number,
    DisplayName: name,
    FilesSize: number,
    FilesCount: number,
    List: text,
  }),
  [CMD.sc_files_transfer_accept]: recordOf({
    UIN: number,
    Port: number,
    Interfaces: text,
    BufSize: optionalNumber,
    UncheckFiles: optional(text),
  }),
  [CMD.sc_files_transfer_progress]: recordOf({
    UIN: optionalNumber,
    Percents: number,
    TotalSize: number,
    CurrentTransfer: number,
  }),
  [CMD.sc_files_transfer_deny]: readPeer,
  [CMD.sc_files_transfer_abort]: readPeer,
  [CMD.sc_files_request_timeout]: readPeer,
  [CMD.sc_files_transfer_request_abort]: readPeer,
  /** The other client can't connect to this one. */
  [CMD.sc_file_internal_send_idx]: readPeer,
  [CMD.sc_file_internal_sended_ok_idx]: raw,
  [CMD.sc_files_success_recieved]: raw,
};
