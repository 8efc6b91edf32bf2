/**
 * Tells whether the server is still there. A cable that is pulled or a server that vanishes closes no socket, and the
 * system needs a quarter of an hour to notice; what is written meanwhile goes nowhere. So when nothing has been heard for a
 * while, the page's next ping becomes one that the server answers. Only a server that has answered one before is given up
 * over its silence; the first ping finds that out, since a busy server may never be quiet until it vanishes.
 */

const probeAfterMs = 20_000;
const pongTimeoutMs = 30_000;
/** A server that was heard so recently is there. */
const justHeardMs = 1000;

export type PingKind = "ping" | "question" | "dead";

export class Heartbeat {
  private lastTraffic: number;
  private probedAt: number | undefined;
  private hasProbed = false;
  private serverSendsPongs = false;
  /** Whose questions wait for an answer, in order: answers carry no name. */
  private readonly pingSenders: ("host" | "page")[] = [];
  private readonly onHeard = new Set<() => void>();

  constructor(now: number) {
    this.lastTraffic = now;
  }

  trafficReceived(now: number): void {
    this.lastTraffic = now;
    this.probedAt = undefined;
    for (const settle of this.onHeard) settle();
    this.onHeard.clear();
  }

  /**
   * Called before a question that must not wait for the next ping. Resolves when the server says anything; undefined if
   * there is no need to ask, or if this server doesn't answer pings.
   */
  hostAsks(now: number): Promise<void> | undefined {
    if (!this.serverSendsPongs || now - this.lastTraffic < justHeardMs) return undefined;
    this.pingSenders.push("host");
    return new Promise((resolve) => this.onHeard.add(resolve));
  }

  /** What the ping that is due now should be. */
  nextPing(now: number): PingKind {
    if (this.probedAt !== undefined)
      return this.serverSendsPongs && now - this.probedAt >= pongTimeoutMs ? "dead" : "ping";
    if (this.hasProbed && now - this.lastTraffic < probeAfterMs) return "ping";
    this.hasProbed = true;
    this.probedAt = now;
    this.pingSenders.push("host");
    return "question";
  }

  pagePinged(): void {
    this.pingSenders.push("page");
  }

  /** The answer to a question has come: whether it was the page's. */
  pongReceived(): boolean {
    this.serverSendsPongs = true;
    return this.pingSenders.shift() !== "host";
  }
}
