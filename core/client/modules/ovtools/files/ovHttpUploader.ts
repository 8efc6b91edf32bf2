/** Sends what only the page holds (a pasted picture, a recording) to the server's file service. */
import { text } from "../../../source/ui/texts.ts";
import {
  cancelUrl,
  chunkSize,
  readUploadReply,
  sendChunks,
  UploadRefusal,
  type UploadReply,
} from "../../cmd/uploadProtocol.ts";

export interface Work {
  signal: AbortSignal;
  onPercent(percent: number): void;
}

/** Before a chunk is sent again, in milliseconds. */
const pauses = [1000, 2000, 3000];
const answerTime = 300_000;

/** Uploads a file to its address. One that is stopped or fails leaves nothing behind on the server. */
export async function httpUpload(url: string, file: File, { signal, onPercent }: Work): Promise<void> {
  const { size } = file;
  const onProgress = (done: number) => onPercent(Math.min(100, Math.round((done * 100) / size)));
  if (size <= chunkSize) {
    await post(url, file, file.name, signal, onProgress);
    return;
  }
  try {
    await sendChunks(url, size, {
      signal,
      pauses,
      isFinal: () => false,
      onProgress,
      log: (line) => console.warn(`"${file.name}": ${line}`),
      send: (chunkUrl, [start, end]) =>
        post(chunkUrl, file.slice(start, end), file.name, signal, (sent) => onProgress(start + sent)),
    });
  } catch (failure) {
    fetch(cancelUrl(url), { method: "POST", body: new FormData() }).catch(() => {});
    throw failure;
  }
}

/** Only the older way of sending something tells how much of it has gone. */
function post(
  url: string,
  content: Blob,
  name: string,
  signal: AbortSignal,
  onSent: (bytes: number) => void,
): Promise<UploadReply> {
  const { promise, resolve, reject } = Promise.withResolvers<UploadReply>();
  const request = new XMLHttpRequest();
  const stop = () => request.abort();
  request.upload.onprogress = ({ loaded }) => onSent(Math.min(loaded, content.size));
  request.onload = () => {
    const { status, responseText } = request;
    const reply = readUploadReply(responseText);
    if (status < 400 && reply.record && reply.record.status !== "error") resolve(reply);
    else reject(new UploadRefusal(status, responseText));
  };
  request.onerror = request.ontimeout = () => reject(new Error(text("transfer.noAnswer")));
  request.onabort = () => reject(signal.reason);
  request.onloadend = () => signal.removeEventListener("abort", stop);
  request.timeout = answerTime;
  request.open("POST", url);
  const form = new FormData();
  form.append("upload", content, name);
  signal.throwIfAborted();
  signal.addEventListener("abort", stop, { once: true });
  request.send(form);
  return promise;
}
