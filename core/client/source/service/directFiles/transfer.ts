import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

/** The progress of a transfer. */
export interface Progress {
  percent: number;
  /** The transferred and the total size as text, such as "3 MB". */
  done: string;
  size: string;
}

export const noProgress: Progress = { percent: 0, done: "", size: "" };

/** Shows in the dialog and in a short message that a transfer was aborted. */
export function showAborted(root: RootScope, uin: number): void {
  const Msg = text("direct.aborted");
  root.$broadcast("addCustomMSG", [{ UIN: uin, Msg, noNotify: true }]);
  toast(Msg);
}

interface TransferredFiles {
  files: readonly { filePath: string; size: number }[];
  size: number;
  folder: string;
}

/** Adds a notice to the dialog that lists the transferred files, with a link to their folder. */
export function showTransferred(root: RootScope, uin: number, wasSent: boolean, moved: TransferredFiles): void {
  const { SHOW_UPLOADED_FILES, SHOW_RECEIVED_FILES } = CMD.msgType;
  root.$broadcast("addCustomMSG", [
    {
      MsgType: wasSent ? SHOW_UPLOADED_FILES : SHOW_RECEIVED_FILES,
      UIN: uin,
      FilesList: [...moved.files],
      Count: moved.files.length,
      Size: moved.size,
      Path: [moved.folder],
    },
  ]);
}
