import type { ClientCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { Client, Refusal } from "./hub.ts";
import type { ReceivedLine } from "./wire.ts";

/** What goes wrong with a command: it is lost, refused, or handled this many milliseconds late. */
export type Mishap = { lost: true } | { refused: Refusal } | { late: number };

/** Faults on order, so that a client can be tried against a server that is slow, deaf or unwilling. */
export class Faults {
  private list: { code: string; mishap: Mishap; times: number }[] = [];
  /** Commands that wait behind a late one of their code: answers keep the order of their questions. */
  private readonly behind = new Map<Client, Map<string, ReceivedLine[]>>();

  /** The next `times` commands of this code meet the mishap. */
  order(code: ClientCommandCode, mishap: Mishap, times: number): void {
    this.list.push({ code, mishap, times });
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
    if ("refused" in fault.mishap) handle(line, fault.mishap.refused);
    else if ("late" in fault.mishap) this.hold(client, line, fault.mishap.late, handle);
  }

  private hold(client: Client, line: ReceivedLine, time: number, handle: (line: ReceivedLine) => void): void {
    const queues = this.behind.get(client) ?? new Map<string, ReceivedLine[]>();
    const queue: ReceivedLine[] = [];
    this.behind.set(client, queues.set(line.code, queue));
    setTimeout(() => {
      queues.delete(line.code);
      if (!queues.size) this.behind.delete(client);
      handle(line);
      for (const next of queue) this.meet(client, next, handle);
    }, time);
  }
}
