import type { PluginEnvelope } from "./pluginMsg.ts";

interface Waiter {
  resolve(answer: unknown): void;
  reject(failure: Error): void;
  timer: ReturnType<typeof setTimeout> | undefined;
}

/** The pending requests of one party of the plugin system. */
export class PluginRequests {
  readonly #pending = new Map<string, Waiter>();

  /**
   * Sends a request and resolves with its response. Rejects with the response's error, or with `timeoutError` after the
   * timeout, if there is one.
   */
  ask(reqId: string, send: () => void, timeoutError: string, timeoutMs?: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const giveUp = (): void => this.#end(reqId)?.reject(new Error(timeoutError));
      const timer = timeoutMs === undefined ? undefined : setTimeout(giveUp, timeoutMs);
      this.#pending.set(reqId, { resolve, reject, timer });
      try {
        send();
      } catch (failure) {
        this.#end(reqId);
        reject(failure);
      }
    });
  }

  /** Settles the request to which a response belongs. Returns false if no such request is pending. */
  settle({ reqId, payload, error }: PluginEnvelope): boolean {
    const waiter = reqId === undefined ? undefined : this.#end(reqId);
    if (error) waiter?.reject(new Error(error));
    else waiter?.resolve(payload);
    return waiter !== undefined;
  }

  /** Rejects all pending requests, for example when the other side has ended. */
  failAll(error: string): void {
    for (const reqId of [...this.#pending.keys()]) this.settle({ type: "ack", reqId, error });
  }

  #end(reqId: string): Waiter | undefined {
    const waiter = this.#pending.get(reqId);
    clearTimeout(waiter?.timer);
    this.#pending.delete(reqId);
    return waiter;
  }
}
