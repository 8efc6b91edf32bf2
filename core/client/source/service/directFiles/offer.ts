import type { OfferedContent, OfferedFile } from "../../../modules/cmd/channelRecords.ts";
import type { CMD } from "../../../modules/cmd/cmd.ts";
import { amount } from "../../../modules/ovtools/other/fields.ts";
import type { ServerMessages } from "../serverMessages/index.ts";

export type FilesOffer = ServerMessages[typeof CMD.sc_files_request_transfer];

export interface Offer extends OfferedContent {
  uin: number;
  name: string;
  size: number;
}

/** Each file or folder takes five fields: number, name, folder, size, attribute. */
const fieldCount = 5;

export function readOffer({ UIN, DisplayName, List }: FilesOffer): Offer {
  const fields = List.split("•");
  const files: OfferedFile[] = [];
  const folders: string[] = [];
  for (let at = 0; at + fieldCount <= fields.length; at += fieldCount) {
    const [, name = "", folder = "", size] = fields.slice(at, at + fieldCount);
    // A chosen folder has an entry of its own, followed by its files.
    const isFolder = folder !== "" && !/[\\/]$/.test(folder);
    if (isFolder) folders.push(folder);
    else files.push({ path: (folder + name).replace(/^[\\/]/, ""), size: amount(size) });
  }
  return { uin: UIN, name: DisplayName, files, folders, size: sizeOf(files) };
}

export const sizeOf = (files: readonly OfferedFile[]): number => files.reduce((sum, { size }) => sum + size, 0);
