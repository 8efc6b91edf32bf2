/**
 * Tells whether the server is still there. A cable that is pulled or a server that vanishes closes no socket, and the
 * system needs a quarter of an hour to notice; what is written meanwhile goes nowhere. So when nothing has been heard for a
 * while, the page's next ping becomes one that the server answers. Only a server that has answered one before is given up
 * over its silence; the first ping finds that out, since a busy server may never be quiet until it vanishes.
 */

const quietTime = 20_000;
const patience = 30_000;
/** A server that was heard so recently is there. */
const justHeardMs = 1000;

export type PingKind = "ping" | "question" | "dead";

export class LineWatch {
  private lastHeard: number;
  private askedAt: number | undefined;
  private hasAsked = false;
  private serverAnswers = false;
  /** Whose questions wait for an answer, in order: answers carry no name. */
  private readonly askers: ("host" | "page")[] = [];
  private readonly onHeard = new Set<() => void>();

  constructor(now: number) {
    this.lastHeard = now;
  }

  heard(now: number): void {
    this.lastHeard = now;
    this.askedAt = undefined;
    for (const settle of this.onHeard) settle();
    this.onHeard.clear();
  }

  /**
   * Called before a question that must not wait for the next ping. Resolves when the server says anything; undefined if
   * there is no need to ask, or if this server doesn't answer pings.
   */
  hostAsks(now: number): Promise<void> | undefined {
    if (!this.serverAnswers || now - this.lastHeard < justHeardMs) return undefined;
    this.askers.push("host");
    return new Promise((resolve) => this.onHeard.add(resolve));
  }

  /** What the ping that is due now should be. */
  nextPing(now: number): PingKind {
    if (this.askedAt !== undefined) return this.serverAnswers && now - this.askedAt >= patience ? "dead" : "ping";
    if (this.hasAsked && now - this.lastHeard < quietTime) return "ping";
    this.hasAsked = true;
    this.askedAt = now;
    this.askers.push("host");
    return "question";
  }

  pageAsks(): void {
    this.askers.push("page");
  }

  /** The answer to a question has come: whether it was the page's. */
  answered(): boolean {
    this.serverAnswers = true;
    return this.askers.shift() !== "host";
  }
}
