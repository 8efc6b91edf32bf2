import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toast } from "../../ui/overlays.ts";

/** How far files are on their way. */
export interface Progress {
  percent: number;
  /** "3 MB" of what is there, and of all. */
  done: string;
  size: string;
}

export const noProgress: Progress = { percent: 0, done: "", size: "" };

/** Tells in the dialog, and in passing, that a transfer has ended before its end. */
export function tellAborted(root: RootScope, uin: number): void {
  const Msg = ovService.Lang({ id: 377, from: "common" });
  root.$broadcast("addCustomMSG", [{ UIN: uin, Msg, noNotify: true }]);
  toast(Msg);
}

interface MovedFiles {
  files: readonly { filePath: string; size: number }[];
  size: number;
  folder: string;
}

/** Lists in the dialog what was sent or has arrived, with the way to it. */
export function tellMoved(root: RootScope, uin: number, wasSent: boolean, moved: MovedFiles): void {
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
