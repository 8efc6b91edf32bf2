import { answerTime, type PluginEnvelope } from "../../client/modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../client/modules/cmd/pluginRequests.ts";
import { info, logLevel } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { resolveEntry } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";
import { PluginProcess } from "./process.ts";

export const stopGrace = 2000;
const DEFAULT_IDLE_MS = 60_000;
const DEFAULT_WATCH_MS = 15_000;
/** A process that can't answer for so long is caught in something. */
const pongTime = 5000;
/** A process that ends with an error sooner than this has hardly begun. */
const soundRun = 60_000;
const longestRest = 300_000;

interface Running {
  process: PluginProcess;
  /** What the host has asked this process. */
  requests: PluginRequests;
  idleTimer?: NodeJS.Timeout | undefined;
  watchTimer: NodeJS.Timeout;
  startedAt: number;
  isBusy: boolean;
  /** The requests that wait for the user. */
  asksUser: Set<string>;
  /** It wants to know of each change of the dialog on the screen. */
  followsContext: boolean;
  /** It has said itself how it does. */
  hasReported: boolean;
  /** What came while it was ending, for the next one. */
  late: PluginEnvelope[];
}

/** The plugins' processes: started when there is something for them, stopped when they are idle, ended when they hang. */
export class PluginProcesses {
  readonly #host: PluginHost;
  readonly #running = new Map<string, Running>();
  readonly #lastOutput = new Map<string, string[]>();
  /** Plugins whose process failed soon after its start, and when they may try again. */
  readonly #failures = new Map<string, { count: number; restUntil: number }>();
  #requestCount = 0;
  #isClosing = false;

  constructor(host: PluginHost) {
    this.#host = host;
  }

  get = (id: string): Running | undefined => this.#running.get(id);

  /** The last lines of the running process, or of the one that has ended. */
  outputOf = (id: string): string[] | null =>
    this.#running.get(id)?.process.output.lines() ?? this.#lastOutput.get(id) ?? null;

  /** The plugin's process, which is started when there is none. */
  ensure(id: string, gate = this.#host.requireRunnable(id)): Running {
    const { paths, health } = this.#host;
    if (!gate) throw new Error(`plugin cannot run: ${health.get(id)?.state ?? "unknown"}`);
    const present = this.#running.get(id);
    if (present) return present;
    if (Date.now() < (this.#failures.get(id)?.restUntil ?? 0)) throw new Error(health.get(id)?.lastError);
    const modulePath = resolveEntry(paths.pluginCode(id), gate.manifest.entry.background);
    info(`[plugin:${id}] bg spawn ${modulePath}`, logLevel.L_Extended);
    const process = new PluginProcess({
      id,
      fork: this.#host.options.processFactory,
      modulePath,
      onMessage: (envelope) => {
        this.#host.routing.onBgMessage(id, envelope);
        this.touchIdle(id);
      },
      onExit: (code, fault) => this.#exited(id, code, fault),
    });
    const running: Running = {
      process,
      requests: new PluginRequests(),
      // After a sleep of the computer the time may be over before the answer could be read: so it is asked twice.
      watchTimer: setInterval(
        () => void this.endIfSilent(id, 2),
        this.#host.options.watchMs ?? DEFAULT_WATCH_MS,
      ).unref(),
      startedAt: Date.now(),
      isBusy: false,
      asksUser: new Set(),
      followsContext: false,
      hasReported: false,
      late: [],
    };
    this.#running.set(id, running);
    health.set(id, { state: "running", bgAlive: true, lastOutput: "" });
    this.touchIdle(id);
    return running;
  }

  /**
   * Delivers an envelope, and starts the process for it when it sleeps. A plugin of screens alone has no process. Of one
   * that may not run, its health tells why; the screens of a plugin that was just switched off may still have a last word.
   */
  send(id: string, envelope: PluginEnvelope): void {
    const gate = this.#host.requireRunnable(id);
    if (gate?.manifest.kind !== "ui+bg") return;
    const { process, late } = this.ensure(id, gate);
    if (process.isStopping) late.push(envelope);
    else process.send(envelope);
    this.touchIdle(id);
  }

  /** Delivers an envelope if the process runs. It doesn't count as work for the plugin. */
  sendIfRunning(id: string, envelope: PluginEnvelope): void {
    this.#running.get(id)?.process.send(envelope);
  }

  request(id: string, type: string, payload: object = {}): Promise<unknown> {
    const reqId = `host-${id}-${++this.#requestCount}`;
    const { process, requests } = this.ensure(id);
    const send = (): void => process.send({ pluginId: id, src: "host", dst: "bg", type, reqId, payload });
    this.touchIdle(id);
    return requests.ask(reqId, send, `bg request timeout: ${type}`, answerTime);
  }

  /** Whether the running process is told of each change of the dialog on the screen. */
  followContext(id: string, follows: boolean): true {
    const running = this.#running.get(id);
    if (running) running.followsContext = follows;
    return true;
  }

  setBusy(id: string, isBusy: boolean): void {
    const running = this.#running.get(id);
    if (!running) return;
    running.isBusy = isBusy;
    this.touchIdle(id);
  }

  /** Starts the time after which an idle process is stopped, or ends it for one that has to stay. */
  touchIdle(id: string): void {
    const running = this.#running.get(id);
    if (!running) return;
    clearTimeout(running.idleTimer);
    const { keepAlive = true } = this.#host.registry.get(id) ?? {};
    if (running.isBusy || running.asksUser.size || keepAlive) return;
    running.idleTimer = setTimeout(() => {
      info(`[plugin:${id}] idle timeout — stopping bg`, logLevel.L_Extended);
      void this.stop(id, stopGrace);
    }, this.#host.options.idleMs ?? DEFAULT_IDLE_MS);
  }

  async stop(id: string, graceMs: number): Promise<void> {
    const running = this.#running.get(id);
    clearTimeout(running?.idleTimer);
    await running?.process.stop(graceMs);
  }

  /** Ends all processes for good: the client is about to end. */
  async stopAll(graceMs: number): Promise<void> {
    this.#isClosing = true;
    await Promise.all([...this.#running.keys()].map((id) => this.stop(id, graceMs)));
  }

  /** Ends a process that handles no messages any more. One that says that it is busy may be slow to answer. */
  async endIfSilent(id: string, tries = 1): Promise<boolean> {
    const running = this.#running.get(id);
    for (let asked = 0; asked < tries; asked++) {
      if (!running || running.isBusy || (await running.process.answers(pongTime))) return false;
    }
    running?.process.end("does not answer");
    await running?.process.exited;
    return true;
  }

  /** The plugin tells how it does. */
  report(id: string, news: unknown): void {
    const running = this.#running.get(id);
    if (running) running.hasReported = true;
    this.#host.health.set(id, isObject(news) ? news : {});
  }

  /** A plugin that failed at once, again and again, may try anew without a rest. */
  forgive(id: string): void {
    this.#failures.delete(id);
  }

  #exited(id: string, code: number, fault: string): void {
    const running = this.#running.get(id);
    if (!running) return;
    clearTimeout(running.idleTimer);
    clearInterval(running.watchTimer);
    const { output } = running.process;
    this.#lastOutput.set(id, output.lines());
    this.#running.delete(id);
    running.requests.failAll("plugin process is stopped");
    if (code === 0 || Date.now() - running.startedAt > soundRun) this.#failures.delete(id);
    else this.#letRest(id);
    this.#host.health.set(id, {
      state: code === 0 ? "inactive" : "error",
      bgAlive: false,
      lastError: code === 0 ? "" : `exit ${code}`,
      lastOutput: code === 0 ? "" : output.lastComplaint,
      // An older reason has nothing to do with this end; the plugin's own may well tell it.
      ...((fault || !running.hasReported) && { reason: fault }),
    });
    if (this.#isClosing || this.#host.activator.isLeaving(id)) return;
    for (const envelope of running.late) this.#host.routing.deliver(id, envelope);
  }

  /** One more try is free. After that, whatever wakes the plugin must not start a process every moment. */
  #letRest(id: string): void {
    const count = (this.#failures.get(id)?.count ?? 0) + 1;
    const rest = count < 2 ? 0 : Math.min(longestRest, 5000 * 2 ** (count - 2));
    this.#failures.set(id, { count, restUntil: Date.now() + rest });
  }
}
