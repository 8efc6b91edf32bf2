import type { IncomingMessage } from "node:http";

export interface FormFile {
  name: string;
  /** The file's bytes as they arrive. It has to be read to its end. */
  content: AsyncIterable<Buffer>;
}

const longestHead = 16_384;
const headEnd = "\r\n\r\n";

/** Finds the one file in a form that is being sent, and leaves it on its way: it may be larger than any memory. */
export async function readFormFile(request: IncomingMessage): Promise<FormFile | undefined> {
  const boundary = /boundary=(?:"([^"]+)"|([^;]+))/i.exec(request.headers["content-type"] ?? "");
  const mark = Buffer.from(`\r\n--${boundary?.[1] ?? boundary?.[2]}`);
  const blocks: AsyncIterator<Buffer> = request[Symbol.asyncIterator]();
  let waiting: Buffer = Buffer.from("\r\n");
  let isOver = false;

  async function more(): Promise<void> {
    const { done, value } = await blocks.next();
    if (done) isOver = true;
    else waiting = waiting.length ? Buffer.concat([waiting, value]) : value;
  }

  async function* content(): AsyncGenerator<Buffer> {
    for (;;) {
      const end = waiting.indexOf(mark);
      if (end >= 0) {
        if (end) yield waiting.subarray(0, end);
        break;
      }
      if (isOver) throw new Error("the file ends before the form does");
      // The mark may have begun at the very end.
      const sure = waiting.length - mark.length;
      if (sure > 0) {
        yield waiting.subarray(0, sure);
        waiting = waiting.subarray(sure);
      }
      await more();
    }
    while (!isOver) await more();
  }

  while (!isOver || waiting.length) {
    const start = waiting.indexOf(mark);
    const end = waiting.indexOf(headEnd, start + mark.length);
    if (start < 0 || end < 0) {
      if (isOver || waiting.length > longestHead) return undefined;
      await more();
      continue;
    }
    const head = waiting.toString("utf8", start, end);
    waiting = waiting.subarray(end + headEnd.length);
    const name = /filename="((?:\\"|[^"])*)"/.exec(head)?.[1];
    if (name !== undefined) return { name: name.replaceAll('\\"', '"'), content: content() };
  }
  return undefined;
}
