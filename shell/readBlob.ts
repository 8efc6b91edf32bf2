import type { Browser } from "./browser.ts";

/** In bytes. The browser encodes long strings slowly; this size was the fastest. */
const pieceLength = 250_000;

/** Returns the content of a Blob, given by an expression in the page, without blocking the page. */
export async function readBlob(browser: Browser, page: string, expression: string): Promise<Buffer> {
  const { result } = await browser.send("Runtime.evaluate", { expression }, page);
  const { objectId = "" } = result;
  const { uuid } = await browser.send("IO.resolveBlob", { objectId }, page);
  const handle = `blob:${uuid}`;
  const pieces: Buffer[] = [];
  for (let isWhole = false; !isWhole; ) {
    const { data, base64Encoded, eof } = await browser.send("IO.read", { handle, size: pieceLength }, page);
    pieces.push(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
    isWhole = eof;
  }
  await Promise.all([
    browser.send("IO.close", { handle }, page),
    browser.send("Runtime.releaseObject", { objectId }, page),
  ]);
  return Buffer.concat(pieces);
}
