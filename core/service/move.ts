import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

/** On Windows, a new file or its folder can't be moved while a virus scanner reads it, so moves are retried. */
const maxAttempts = 30;
const retryDelayMs = 100;

const isLocked = (failure: unknown): boolean =>
  ["EPERM", "EACCES", "EBUSY"].includes((failure as NodeJS.ErrnoException).code ?? "");

/** Moves a new file or folder to its final path and replaces an existing file. Retries while it is locked. */
export async function move(from: string, to: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await rename(from, to);
    } catch (failure) {
      if (tries === maxAttempts || !isLocked(failure)) throw failure;
    }
    await wait(retryDelayMs);
  }
}

/** Like `move`, but blocks the process. Only for small files. */
export function moveSync(from: string, to: string): void {
  for (let tries = 1; ; tries++) {
    try {
      renameSync(from, to);
      return;
    } catch (failure) {
      if (tries === maxAttempts || !isLocked(failure)) throw failure;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, retryDelayMs);
  }
}
