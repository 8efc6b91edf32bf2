/** How the content of files comes to the server. What lies on the disk is read and sent by the host, all else from here. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import { uploadUrl } from "../../cmd/uploadProtocol.ts";
import { askHost, tellHost } from "../other/askHost.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import type { FileRoad } from "./ovBundleFilesSender.ts";
import { httpUpload } from "./ovHttpUploader.ts";

interface Work {
  signal: AbortSignal;
  onPercent(percent: number): void;
}

const sliceSize = 524_288;

/** The SHA-1 of a file's content. */
export async function hashContent(file: Blob, { signal, onPercent }: Work): Promise<string> {
  const sum = ovService.SHA1();
  for (let start = 0; start < file.size; start += sliceSize) {
    signal.throwIfAborted();
    sum.append(await file.slice(start, start + sliceSize).arrayBuffer());
    onPercent(Math.min(100, Math.round(((start + sliceSize) * 100) / file.size)));
  }
  return sum.end();
}

/** Sends a content that the server lacks. */
export async function uploadContent(Hash: string, file: File, chatType: string, work: Work): Promise<void> {
  const { sid, UIN: uin, CID: cid } = ovConst.UserInfo;
  if (!sid || !uin || !cid) throw new Error(text("transfer.noSession"));
  const url = uploadUrl(ovService.getLocalHostPath(), { sid, uin, cid }, Hash, chatType.toLowerCase());
  await httpUpload(url, file, work);
}

/** The page hashes so much sooner itself than the host would answer, in bytes. */
const smallFile = 500_000;

/** The road for many files that are sent together. */
export function fileRoad(root: RootScope): FileRoad {
  /** Lets the host do something that it tells the progress of. */
  async function withHost<Answer>(
    event: "on_file_upload_prepare_progress" | "on_file_upload_progress",
    { onPercent, signal }: Work,
    work: (owner: string) => Promise<Answer>,
  ): Promise<Answer> {
    const owner = `folder ${ovService.RandomHash(8)}`;
    const done = new AbortController();
    root.$on(event, (_event, [news]) => news.owner === owner && onPercent(Number(news.percent)), {
      signal: done.signal,
    });
    signal.addEventListener("abort", () => tellHost(CMD.ce_file_upload_abort, owner), { signal: done.signal });
    try {
      return await work(owner);
    } finally {
      done.abort();
    }
  }

  return {
    async hashFile(file, onPercent, signal) {
      const work = { onPercent, signal };
      const path = file.size > smallFile && (await orvaneHost.pathForFile(file));
      if (!path) return hashContent(file, work);
      return withHost("on_file_upload_prepare_progress", work, (owner) => askHost(CMD.ce_file_hash, path, owner));
    },
    async uploadHashedFile(hash, file, onPercent, signal) {
      const work = { onPercent, signal };
      const path = await orvaneHost.pathForFile(file);
      if (!path) return uploadContent(hash, file, "", work);
      const { size, lastModified } = file;
      const source = { path, hash, size, lastModified };
      return withHost("on_file_upload_progress", work, (owner) => askHost(CMD.ce_file_send, source, owner));
    },
  };
}
