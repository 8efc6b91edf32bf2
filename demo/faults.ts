import { setTimeout as wait } from "node:timers/promises";
import type { ClientCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Client, Refusal } from "./hub.ts";
import type { ReceivedLine } from "./wire.ts";

/** How long something is delayed: a number of milliseconds, or until the promise of the function resolves. */
export type Delay = number | (() => Promise<unknown>);

export const waitFor = (late: Delay): Promise<unknown> => (typeof late === "number" ? wait(late) : late());

/** What happens to a command: it is lost, refused or delayed. */
export type Fault = { lost: true } | { refused: Refusal } | { late: Delay };

/** Causes faults on request, to test clients with a slow or failing server. */
export class Faults {
  private list: { code: string; fault: Fault; times: number; onLast(): void }[] = [];
  /** Commands that wait behind a delayed one with the same code, as answers must keep the order of the requests. */
  private readonly queued = new Map<Client, Map<string, ReceivedLine[]>>();

  /** Applies a fault to the next `times` commands with this code. Resolves when the last of them has arrived. */
  order(code: ClientCommandCode, fault: Fault, times: number): Promise<void> {
    return new Promise((onLast) => this.list.push({ code, fault, times, onLast }));
  }

  clear(): void {
    this.list = [];
  }

  /** Handles a command, with the fault that was requested for it, if any. */
  meet(client: Client, line: ReceivedLine, handle: (line: ReceivedLine, refused?: Refusal) => void): void {
    const queue = this.queued.get(client)?.get(line.code);
    if (queue) {
      queue.push(line);
      return;
    }
    const entry = this.list.find(({ code, times }) => code === line.code && times > 0);
    if (!entry) {
      handle(line);
      return;
    }
    entry.times -= 1;
    if (!entry.times) entry.onLast();
    if ("refused" in entry.fault) handle(line, entry.fault.refused);
    else if ("late" in entry.fault) this.delay(client, line, entry.fault.late, handle);
  }

  private delay(client: Client, line: ReceivedLine, late: Delay, handle: (line: ReceivedLine) => void): void {
    const queues = this.queued.get(client) ?? new Map<string, ReceivedLine[]>();
    const queue: ReceivedLine[] = [];
    this.queued.set(client, queues.set(line.code, queue));
    void waitFor(late).then(() => {
      queues.delete(line.code);
      if (!queues.size) this.queued.delete(client);
      handle(line);
      for (const next of queue) this.meet(client, next, handle);
    });
  }
}
