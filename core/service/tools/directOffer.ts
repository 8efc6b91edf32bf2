import { stat } from "node:fs/promises";
import { basename, dirname, sep } from "node:path";
import type { DirectFile } from "../../client/modules/cmd/channelRecords.ts";
import { FileWalker } from "../files.ts";

export interface DirectOffer {
  FilesCount: number;
  FilesSize: number;
  /** Sent to the peer: five fields for each file and each chosen folder, each followed by the terminator. */
  List: string;
  /** In the order in which they are sent. */
  FilesList: DirectFile[];
}

const TERMINATOR = "•";
/** These end a field of the list or a line of the transfer, so names must not contain them. */
const unsendable = /[•\r\n\0]/g;

/** Lists the chosen files and folders with everything in them. Throws if one of the chosen paths can't be read. */
export async function makeOffer(paths: string[]): Promise<DirectOffer> {
  const chosen: DirectFile[] = [];
  const found: DirectFile[] = [];
  const records: string[] = [];
  let FilesSize = 0;
  const record = (idx: number, name: string, folder: string, size: number): void => {
    records.push([idx, name, folder, size, 128, ""].join(TERMINATOR));
    FilesSize += size;
  };

  const folders: string[] = [];
  for (const [index, path] of paths.entries()) {
    const status = await stat(path);
    const dir = status.isDirectory();
    const size = dir ? 0 : status.size;
    const name = basename(path).replace(unsendable, "_");
    chosen.push({ fileName: path, filePath: name, idx: index + 1, size, dir });
    record(index + 1, name, dir ? sep + name : "", size);
    if (dir) folders.push(path);
  }

  let idx = paths.length;
  for (const path of folders) {
    const root = dirname(path).replace(/[\\/]$/, "");
    await FileWalker(path, (name, status, place) => {
      idx++;
      const dir = status.isDirectory();
      const folder = place.slice(root.length).replaceAll("/", sep).replace(unsendable, "_");
      const sent = name.replace(unsendable, "_");
      const size = dir ? 0 : status.size;
      found.push({ fileName: place + name, filePath: folder + sent, idx, size, dir });
      if (!dir) record(idx, sent, folder, size);
    });
  }
  return { FilesCount: records.length, FilesSize, List: records.join(""), FilesList: [...chosen, ...found] };
}
