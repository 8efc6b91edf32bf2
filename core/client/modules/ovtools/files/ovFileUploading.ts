/** How the content of files comes to the server. What lies on the disk is read and sent by the host, all else from here. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import { uploadUrl } from "../../cmd/uploadProtocol.ts";
import { ovService } from "../ovService/ovServices.ts";
import { httpUpload, type Work } from "./ovHttpUploader.ts";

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
