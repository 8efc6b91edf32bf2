import type { PluginEnvelope } from "./pluginMsg.ts";

interface Waiter {
  resolve(answer: unknown): void;
  reject(failure: Error): void;
  timer: ReturnType<typeof setTimeout> | undefined;
}

/** Requests of one party of the plugin system that wait for their answer. */
export class PluginRequests {
  readonly #waiting = new Map<string, Waiter>();

  /** Sends a request and gives its answer. Fails with the answer's error, or with `complaint` when none comes in time. */
  ask(reqId: string, send: () => void, complaint: string, patience?: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const giveUp = (): void => this.#end(reqId)?.reject(new Error(complaint));
      const timer = patience === undefined ? undefined : setTimeout(giveUp, patience);
      this.#waiting.set(reqId, { resolve, reject, timer });
      try {
        send();
      } catch (failure) {
        this.#end(reqId);
        reject(failure);
      }
    });
  }

  /** Hands an answer to the request that waits for it. False when none does. */
  settle({ reqId, payload, error }: PluginEnvelope): boolean {
    const waiter = reqId === undefined ? undefined : this.#end(reqId);
    if (error) waiter?.reject(new Error(error));
    else waiter?.resolve(payload);
    return waiter !== undefined;
  }

  /** Nobody is left to answer. */
  failAll(complaint: string): void {
    for (const reqId of [...this.#waiting.keys()]) this.settle({ type: "ack", reqId, error: complaint });
  }

  #end(reqId: string): Waiter | undefined {
    const waiter = this.#waiting.get(reqId);
    clearTimeout(waiter?.timer);
    this.#waiting.delete(reqId);
    return waiter;
  }
}
