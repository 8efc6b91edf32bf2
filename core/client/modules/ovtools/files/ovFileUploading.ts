/** How files come to the server: the host sends them. What only the page has, it is given before. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { FileOnDisk } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askHost, tellHost } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

export interface TaskOptions {
  signal: AbortSignal;
  onPercent(percent: number): void;
}

const sliceSize = 524_288;
/** Bytes that the host is given at once. */
const pieceSize = 4_194_304;

/** The SHA-1 of a file's content. */
export async function hashContent(file: Blob, { signal, onPercent }: TaskOptions): Promise<string> {
  const sum = ovService.SHA1();
  for (let start = 0; start < file.size; start += sliceSize) {
    signal.throwIfAborted();
    sum.append(await file.slice(start, start + sliceSize).arrayBuffer());
    onPercent(Math.min(100, Math.round(((start + sliceSize) * 100) / file.size)));
  }
  return sum.end();
}

/** Sends a content of the page that the server lacks. Until it is there, it lies on the disk. */
export async function uploadContent(root: RootScope, hash: string, file: File, work: TaskOptions): Promise<void> {
  let lent: FileOnDisk | undefined;
  try {
    do {
      const start = lent?.size ?? 0;
      const piece = await file.slice(start, start + pieceSize).arrayBuffer();
      work.signal.throwIfAborted();
      lent = await askHost(CMD.ce_lent_file_add, new Uint8Array(piece), file.name, lent?.path);
    } while (lent.size < file.size);
    const source = { ...lent, hash };
    const [isThere] = await runHostTask(root, work, (owner) => askHost(CMD.ce_bundlefiles_upload, [source], owner));
    if (!isThere) throw new Error(text("transfer.refused"));
  } finally {
    if (lent) tellHost(CMD.ce_lent_file_drop, lent.path);
  }
}

/** Has the host do something with many files, under a name by which it tells its progress and can be stopped. */
export async function runHostTask<Answer>(
  root: RootScope,
  { signal, onPercent }: TaskOptions,
  ask: (owner: string) => Promise<Answer>,
): Promise<Answer> {
  signal.throwIfAborted();
  const owner = `bundle ${ovConst.UserInfo.UIN} ${ovService.RandomHash(12)}`;
  const end = new AbortController();
  const news = { signal: end.signal };
  root.$on(
    "on_file_upload_prepare_progress",
    (_event, [progress]) => progress.owner === owner && onPercent(Number(progress.percent)),
    news,
  );
  signal.addEventListener("abort", () => tellHost(CMD.ce_file_upload_abort, owner), news);
  try {
    return await ask(owner);
  } finally {
    end.abort();
  }
}
