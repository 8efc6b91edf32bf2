import type { CMD } from "../../../modules/cmd/cmd.ts";
import { amount } from "../../../modules/ovtools/other/fields.ts";
import type { ServerMessages } from "../serverMessages/index.ts";

export type FilesOffer = ServerMessages[typeof CMD.sc_files_request_transfer];

/** What another user wants to send straight to this one. */
export interface Offer {
  uin: number;
  name: string;
  files: readonly OfferedFile[];
  size: number;
}

interface OfferedFile {
  /** As it will be sent, with the folders inside the offer. */
  path: string;
  size: number;
}

/** Each file or folder is told with five fields: number, name, folder, size, attribute. */
const fieldCount = 5;

export function readOffer({ UIN, DisplayName, List }: FilesOffer): Offer {
  const fields = List.split("•");
  const files: OfferedFile[] = [];
  for (let at = 0; at + fieldCount <= fields.length; at += fieldCount) {
    const [, name = "", folder = "", size] = fields.slice(at, at + fieldCount);
    // A chosen folder stands there for itself, and its files follow.
    const isFolder = folder !== "" && !/[\\/]$/.test(folder);
    if (!isFolder) files.push({ path: (folder + name).replace(/^[\\/]/, ""), size: amount(size) });
  }
  const size = files.reduce((sum, file) => sum + file.size, 0);
  return { uin: UIN, name: DisplayName, files, size };
}
