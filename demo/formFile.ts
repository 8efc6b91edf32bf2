import type { IncomingMessage } from "node:http";

export interface FormFile {
  name: string;
  /** The file's content as it arrives. It must be read to its end. */
  content: AsyncIterable<Buffer>;
}

const maxHeaderLength = 16_384;
const headerEnd = "\r\n\r\n";

/** Finds the file in a form that is being uploaded. Its content is streamed, as it may be larger than the memory. */
export async function readFormFile(request: IncomingMessage): Promise<FormFile | undefined> {
  const boundary = /boundary=(?:"([^"]+)"|([^;]+))/i.exec(request.headers["content-type"] ?? "");
  const delimiter = Buffer.from(`\r\n--${boundary?.[1] ?? boundary?.[2]}`);
  const blocks: AsyncIterator<Buffer> = request[Symbol.asyncIterator]();
  let buffered: Buffer = Buffer.from("\r\n");
  let isEnded = false;

  async function readMore(): Promise<void> {
    const { done, value } = await blocks.next();
    if (done) isEnded = true;
    else buffered = buffered.length ? Buffer.concat([buffered, value]) : value;
  }

  async function* content(): AsyncGenerator<Buffer> {
    for (;;) {
      const end = buffered.indexOf(delimiter);
      if (end >= 0) {
        if (end) yield buffered.subarray(0, end);
        break;
      }
      if (isEnded) throw new Error("the file ends before the form does");
      // The delimiter may begin at the very end of the buffer.
      const safeLength = buffered.length - delimiter.length;
      if (safeLength > 0) {
        yield buffered.subarray(0, safeLength);
        buffered = buffered.subarray(safeLength);
      }
      await readMore();
    }
    while (!isEnded) await readMore();
  }

  while (!isEnded || buffered.length) {
    const start = buffered.indexOf(delimiter);
    const end = buffered.indexOf(headerEnd, start + delimiter.length);
    if (start < 0 || end < 0) {
      if (isEnded || buffered.length > maxHeaderLength) return undefined;
      await readMore();
      continue;
    }
    const head = buffered.toString("utf8", start, end);
    buffered = buffered.subarray(end + headerEnd.length);
    const name = /filename="((?:\\"|[^"])*)"/.exec(head)?.[1];
    if (name !== undefined) return { name: name.replaceAll('\\"', '"'), content: content() };
  }
  return undefined;
}
