import type { Socket } from "node:net";
import type { Delay } from "./faults.ts";

export type WebPlace = "uploading" | "files" | "updates";

/**
 * What happens to a request to the file service: it is refused or delayed, a gateway answers it with a page, its
 * connection breaks after a number of bytes, or it is carried out but its answer is lost.
 */
export type WebFault =
  | { status: number; message?: string }
  | { late: Delay }
  | { gatewayPage: string }
  | { brokenAfter: number }
  | { answerLost: true };

/** Causes faults in uploads and downloads on request. */
export class WebFaults {
  private readonly list: { place: WebPlace; fault: WebFault; times: number }[] = [];

  /** Applies a fault to the next `times` requests. */
  order(place: WebPlace, fault: WebFault, times: number): void {
    this.list.push({ place, fault, times });
  }

  next(place: WebPlace): WebFault | undefined {
    const entry = this.list.find((entry) => entry.place === place && entry.times > 0);
    if (entry) entry.times -= 1;
    return entry?.fault;
  }
}

/** Passes on the content of a file, up to the byte at which the connection breaks. */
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
