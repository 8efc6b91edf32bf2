/** Uploads files through the host. Files that exist only in the page are first copied to the host. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { FileOnDisk, HashedFile } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost, tellHost } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { isOnServer } from "./fileRequests.ts";

export interface TaskOptions {
  signal: AbortSignal;
  onPercent(percent: number): void;
}

const hashedBytes = 524_288;
/** Number of bytes copied to the host at a time. */
const copiedBytes = 4_194_304;

/** Returns the SHA-1 of a file. */
export async function hashContent(file: Blob, { signal, onPercent }: TaskOptions): Promise<string> {
  const sum = ovService.SHA1();
  for (let start = 0; start < file.size; start += hashedBytes) {
    signal.throwIfAborted();
    sum.append(await file.slice(start, start + hashedBytes).arrayBuffer());
    onPercent(Math.min(100, Math.round(((start + hashedBytes) * 100) / file.size)));
  }
  return sum.end();
}

/** Uploads a file that exists only in the page, using a temporary copy on the disk. */
export async function uploadContent(root: RootScope, hash: string, file: File, work: TaskOptions): Promise<void> {
  let copy: FileOnDisk | undefined;
  try {
    do {
      const start = copy?.size ?? 0;
      const bytes = await file.slice(start, start + copiedBytes).arrayBuffer();
      work.signal.throwIfAborted();
      copy = await askHost(CMD.ce_lent_file_add, new Uint8Array(bytes), file.name, copy?.path);
    } while (copy.size < file.size);
    const [isThere] = await uploadHashedFiles(root, [{ ...copy, hash }], work);
    if (!isThere) throw new Error(text("transfer.refused"));
  } finally {
    if (copy) tellHost(CMD.ce_lent_file_drop, copy.path);
  }
}

/**
 * Uploads files on the disk. Returns for each whether the server has it: without a confirmation of the upload, the chat
 * server is asked.
 */
export async function uploadHashedFiles(root: RootScope, files: HashedFile[], work: TaskOptions): Promise<boolean[]> {
  const results = await runHostTask(root, work, (owner) => askHost(CMD.ce_bundlefiles_upload, files, owner));
  for (const [index, { hash: Hash, path, size: fileSize }] of files.entries()) {
    if (results[index]) continue;
    const answer = await isOnServer(root, { Hash, FileName: ovService.extractFileName(path), fileSize });
    work.signal.throwIfAborted();
    if (!answer) break;
    results[index] = answer.Present;
  }
  return results;
}

/**
 * Runs a long task in the host. The generated `owner` ID relates the host's progress events to the task and can cancel
 * it.
 */
export async function runHostTask<Answer>(
  root: RootScope,
  { signal, onPercent }: TaskOptions,
  ask: (owner: string) => Promise<Answer>,
): Promise<Answer> {
  signal.throwIfAborted();
  const owner = `bundle ${ovConst.UserInfo.UIN} ${ovService.RandomHash(12)}`;
  const end = new AbortController();
  const untilEnd = { signal: end.signal };
  root.$on(
    "on_file_upload_prepare_progress",
    (_event, [progress]) => progress.owner === owner && onPercent(Number(progress.percent)),
    untilEnd,
  );
  signal.addEventListener("abort", () => tellHost(CMD.ce_file_upload_abort, owner), untilEnd);
  try {
    return await ask(owner);
  } finally {
    end.abort();
  }
}
