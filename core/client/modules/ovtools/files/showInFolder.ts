import { toast } from "../../../source/ui/overlays.ts";
import { text } from "../../../source/ui/texts.ts";
import type { UserKey } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost } from "../other/askHost.ts";

/** Shows a received file in the system's file manager, or else the folder for files from that user. */
export async function showInFolder(hash: string, uin: UserKey, filePath?: string): Promise<void> {
  const isShown = await askHost(CMD.ce_file_open_in_folder, hash, uin, filePath).catch(() => false);
  if (!isShown) toast(text("file.notSaved"));
}
