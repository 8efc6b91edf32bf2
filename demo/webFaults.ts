import type { Socket } from "node:net";
import type { Delay } from "./faults.ts";

export type WebPlace = "uploading" | "files";

/**
 * What goes wrong with a request to the file service: it is refused, handled late, its connection breaks after so many
 * bytes of the file, or it is carried out and its answer never arrives.
 */
export type WebFault =
  { status: number; message?: string } | { late: Delay } | { brokenAfter: number } | { answerLost: true };

/** Faults on order, for uploads and downloads. */
export class WebFaults {
  private readonly list: { place: WebPlace; mishap: WebFault; times: number }[] = [];

  /** The next `times` requests of the place meet the mishap. */
  order(place: WebPlace, mishap: WebFault, times: number): void {
    this.list.push({ place, mishap, times });
  }

  next(place: WebPlace): WebFault | undefined {
    const fault = this.list.find((fault) => fault.place === place && fault.times > 0);
    if (fault) fault.times -= 1;
    return fault?.mishap;
  }
}

/** Passes a file on, up to the byte at which its connection breaks. */
export async function* breakingOff(
  blocks: AsyncIterable<Buffer>,
  bytes: number,
  socket: Socket,
): AsyncGenerator<Buffer> {
  let left = bytes;
  for await (const block of blocks) {
    if (block.length > left) {
      if (left) yield block.subarray(0, left);
      socket.destroy();
      throw new Error("the connection was broken on order");
    }
    left -= block.length;
    yield block;
  }
}
