import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

/** While a virus scanner looks at a fresh file, Windows moves neither that nor its folder. */
const mostTries = 30;
const pause = 100;

const isHeld = (failure: unknown): boolean =>
  ["EPERM", "EACCES", "EBUSY"].includes((failure as NodeJS.ErrnoException).code ?? "");

/** Moves a file or a folder that was just written into its place; a file that is there is replaced. */
export async function move(from: string, to: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await rename(from, to);
    } catch (failure) {
      if (tries === mostTries || !isHeld(failure)) throw failure;
    }
    await wait(pause);
  }
}

/** The same for small files that somebody waits for. */
export function moveSync(from: string, to: string): void {
  for (let tries = 1; ; tries++) {
    try {
      renameSync(from, to);
      return;
    } catch (failure) {
      if (tries === mostTries || !isHeld(failure)) throw failure;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
  }
}
