import { setTimeout as wait } from "node:timers/promises";
import type { ClientCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Client, Refusal } from "./hub.ts";
import type { ReceivedLine } from "./wire.ts";

/** How late something is handled: by so many milliseconds, or after what begins when it comes in. */
export type Delay = number | (() => Promise<unknown>);

export const pass = (late: Delay): Promise<unknown> => (typeof late === "number" ? wait(late) : late());

/** What goes wrong with a command: it is lost, refused, or handled late. */
export type Fault = { lost: true } | { refused: Refusal } | { late: Delay };

/** Faults on order, so that a client can be tried against a server that is slow, deaf or unwilling. */
export class Faults {
  private list: { code: string; mishap: Fault; times: number; over(): void }[] = [];
  /** Commands that wait behind a late one of their code: answers keep the order of their questions. */
  private readonly behind = new Map<Client, Map<string, ReceivedLine[]>>();

  /** The next `times` commands of this code meet the mishap. Settles when the last of them is here. */
  order(code: ClientCommandCode, mishap: Fault, times: number): Promise<void> {
    return new Promise((over) => this.list.push({ code, mishap, times, over }));
  }

  clear(): void {
    this.list = [];
  }

  /** Handles a command as ordered, or as ever. */
  meet(client: Client, line: ReceivedLine, handle: (line: ReceivedLine, refused?: Refusal) => void): void {
    const queue = this.behind.get(client)?.get(line.code);
    if (queue) {
      queue.push(line);
      return;
    }
    const fault = this.list.find(({ code, times }) => code === line.code && times > 0);
    if (!fault) {
      handle(line);
      return;
    }
    fault.times -= 1;
    if (!fault.times) fault.over();
    if ("refused" in fault.mishap) handle(line, fault.mishap.refused);
    else if ("late" in fault.mishap) this.hold(client, line, fault.mishap.late, handle);
  }

  private hold(client: Client, line: ReceivedLine, late: Delay, handle: (line: ReceivedLine) => void): void {
    const queues = this.behind.get(client) ?? new Map<string, ReceivedLine[]>();
    const queue: ReceivedLine[] = [];
    this.behind.set(client, queues.set(line.code, queue));
    void pass(late).then(() => {
      queues.delete(line.code);
      if (!queues.size) this.behind.delete(client);
      handle(line);
      for (const next of queue) this.meet(client, next, handle);
    });
  }
}
