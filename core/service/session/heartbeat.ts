/**
 * Detects a dead connection. If a cable is unplugged or the server disappears, the socket stays open, and the system
 * needs about 15 minutes to notice; everything that is sent meanwhile is lost. So after a while without traffic, the
 * page's next ping is replaced with one that the server has to answer. Not every server answers pings, so a connection
 * only counts as dead if its server has answered one before. The first ping of a session therefore always requests an
 * answer: on a busy connection, there may be no quiet period before it breaks.
 */

const probeAfterMs = 20_000;
const pongTimeoutMs = 30_000;
/** So soon after the last traffic, the connection needs no check. */
const recentTrafficMs = 1000;

export type PingKind = "ping" | "question" | "dead";

export class Heartbeat {
  private lastTraffic: number;
  private probedAt: number | undefined;
  private hasProbed = false;
  private serverSendsPongs = false;
  /** Who sent each unanswered ping, oldest first. Pongs arrive in order and carry no ID. */
  private readonly pingSenders: ("host" | "page")[] = [];
  private readonly trafficListeners = new Set<() => void>();

  constructor(now: number) {
    this.lastTraffic = now;
  }

  trafficReceived(now: number): void {
    this.lastTraffic = now;
    this.probedAt = undefined;
    for (const settle of this.trafficListeners) settle();
    this.trafficListeners.clear();
  }

  /**
   * Called before a request that can't wait for the next ping. Resolves on the next traffic from the server. Returns
   * undefined if no check is needed, or if this server doesn't answer pings.
   */
  requestPong(now: number): Promise<void> | undefined {
    if (!this.serverSendsPongs || now - this.lastTraffic < recentTrafficMs) return undefined;
    this.pingSenders.push("host");
    return new Promise((resolve) => this.trafficListeners.add(resolve));
  }

  /**
   * Returns what to send now: a plain ping, or a "question" that the server has to answer. "dead" means that the last
   * question wasn't answered in time.
   */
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

  /** Called when a pong arrives. Returns whether it answers a ping of the page. */
  pongReceived(): boolean {
    this.serverSendsPongs = true;
    return this.pingSenders.shift() !== "host";
  }
}
