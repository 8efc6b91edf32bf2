import { type PluginEnvelope, requestTimeoutMs } from "../../client/modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../client/modules/cmd/pluginRequests.ts";
import { info, logLevel } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { resolveEntry } from "./manifest.ts";
import type { ProcessOutput } from "./output.ts";
import type { PluginHost } from "./PluginHost.ts";
import { PluginProcess } from "./process.ts";

export const stopTimeoutMs = 2000;
const DEFAULT_IDLE_MS = 60_000;
const DEFAULT_WATCH_MS = 15_000;
/** A process that doesn't answer a ping for so long is stuck. */
const pongTimeoutMs = 5000;
/** A process that exits with an error earlier than this counts as a failed start. */
const minHealthyRunMs = 60_000;
const maxRestartDelayMs = 300_000;

interface Running {
  process: PluginProcess;
  /** Requests from the host to this process. */
  requests: PluginRequests;
  idleTimer?: NodeJS.Timeout | undefined;
  watchTimer: NodeJS.Timeout;
  startedAt: number;
  isBusy: boolean;
  /** IDs of this process's requests that wait for the user. */
  asksUser: Set<string>;
  /** Whether the process is notified when another dialog is opened. */
  followsContext: boolean;
  /** Whether the plugin has reported its own health. */
  hasReported: boolean;
  /** Messages that arrived during the shutdown. They are delivered to the next process. */
  queued: PluginEnvelope[];
}

/** Manages the plugins' processes: starts them on demand, stops idle ones and kills those that hang. */
export class PluginProcesses {
  readonly #host: PluginHost;
  readonly #running = new Map<string, Running>();
  readonly #lastOutput = new Map<string, ProcessOutput>();
  /** Failed starts of each plugin, and when it may be started again. */
  readonly #failures = new Map<string, { count: number; retryAt: number }>();
  #requestCount = 0;
  #isClosing = false;

  constructor(host: PluginHost) {
    this.#host = host;
  }

  get = (id: string): Running | undefined => this.#running.get(id);

  /** Returns the last lines of the running process or, if there is none, of the previous one. */
  outputOf = (id: string): string[] | null =>
    (this.#running.get(id)?.process.output ?? this.#lastOutput.get(id))?.lines() ?? null;

  /**
   * Returns the plugin's process and starts it if necessary. Throws if the plugin may not run or has to wait after
   * failed starts.
   */
  ensure(id: string, gate = this.#host.requireRunnable(id)): Running {
    const { paths, health } = this.#host;
    if (!gate) throw new Error(`plugin cannot run: ${health.get(id)?.state ?? "unknown"}`);
    const present = this.#running.get(id);
    if (present) return present;
    if (Date.now() < (this.#failures.get(id)?.retryAt ?? 0)) throw new Error(health.get(id)?.lastError);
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
      // Two tries: after the computer wakes up, the first timeout may expire before the answer was read.
      watchTimer: setInterval(
        () => void this.killIfUnresponsive(id, 2),
        this.#host.options.watchMs ?? DEFAULT_WATCH_MS,
      ).unref(),
      startedAt: Date.now(),
      isBusy: false,
      asksUser: new Set(),
      followsContext: false,
      hasReported: false,
      queued: [],
    };
    this.#running.set(id, running);
    health.set(id, { state: "running", bgAlive: true, lastOutput: "" });
    this.touchIdle(id);
    return running;
  }

  /**
   * Sends a message to the plugin's process and starts it if necessary. Ignored for plugins without a process and for
   * those that may not run: the panels of a plugin may still send a message just after it was disabled.
   */
  send(id: string, envelope: PluginEnvelope): void {
    const gate = this.#host.requireRunnable(id);
    if (gate?.manifest.kind !== "ui+bg") return;
    const { process, queued } = this.ensure(id, gate);
    if (process.isStopping) queued.push(envelope);
    else process.send(envelope);
    this.touchIdle(id);
  }

  /** Sends a message if the process is running. This doesn't restart its idle timeout. */
  sendIfRunning(id: string, envelope: PluginEnvelope): void {
    this.#running.get(id)?.process.send(envelope);
  }

  request(id: string, type: string, payload: object = {}): Promise<unknown> {
    const reqId = `host-${id}-${++this.#requestCount}`;
    const { process, requests } = this.ensure(id);
    const send = (): void => process.send({ pluginId: id, src: "host", dst: "bg", type, reqId, payload });
    this.touchIdle(id);
    return requests.ask(reqId, send, `bg request timeout: ${type}`, requestTimeoutMs);
  }

  /** Sets whether the running process is notified when another dialog is opened. */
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

  /** Restarts the idle timeout, or cancels it if the process must keep running. */
  touchIdle(id: string): void {
    const running = this.#running.get(id);
    if (!running) return;
    clearTimeout(running.idleTimer);
    const { keepAlive = true } = this.#host.registry.get(id) ?? {};
    if (running.isBusy || running.asksUser.size || keepAlive) return;
    running.idleTimer = setTimeout(() => {
      info(`[plugin:${id}] idle timeout — stopping bg`, logLevel.L_Extended);
      void this.stop(id, stopTimeoutMs);
    }, this.#host.options.idleMs ?? DEFAULT_IDLE_MS);
  }

  async stop(id: string, graceMs: number): Promise<void> {
    const running = this.#running.get(id);
    clearTimeout(running?.idleTimer);
    await running?.process.stop(graceMs);
  }

  /** Stops all processes for good, because the client is closing. */
  async stopAll(graceMs: number): Promise<void> {
    this.#isClosing = true;
    await Promise.all([...this.#running.keys()].map((id) => this.stop(id, graceMs)));
  }

  /**
   * Kills a process that doesn't answer pings, and returns whether it did. Skips processes that have reported to be
   * busy.
   */
  async killIfUnresponsive(id: string, tries = 1): Promise<boolean> {
    const running = this.#running.get(id);
    for (let asked = 0; asked < tries; asked++) {
      if (!running || running.isBusy || (await running.process.respondsWithin(pongTimeoutMs))) return false;
    }
    running?.process.kill("does not answer");
    await running?.process.exited;
    return true;
  }

  /** Records the health that the plugin reports about itself. */
  report(id: string, changes: unknown): void {
    const running = this.#running.get(id);
    if (running) running.hasReported = true;
    this.#host.health.set(id, isObject(changes) ? changes : {});
  }

  /** Lets a plugin start again at once after failed starts. */
  resetFailures(id: string): void {
    this.#failures.delete(id);
  }

  #exited(id: string, code: number, fault: string): void {
    const running = this.#running.get(id);
    if (!running) return;
    clearTimeout(running.idleTimer);
    clearInterval(running.watchTimer);
    const { output } = running.process;
    this.#lastOutput.set(id, output);
    this.#running.delete(id);
    running.requests.failAll("plugin process is stopped");
    if (code === 0 || Date.now() - running.startedAt > minHealthyRunMs) this.#failures.delete(id);
    else this.#delayRestart(id);
    this.#host.health.set(id, {
      state: code === 0 ? "inactive" : "error",
      bgAlive: false,
      lastError: code === 0 ? "" : `exit ${code}`,
      lastOutput: code === 0 ? "" : output.lastErrorLine,
      // An older reason doesn't explain this exit, but one that the plugin itself has reported may.
      ...((fault || !running.hasReported) && { reason: fault }),
    });
    if (this.#isClosing || this.#host.activator.isDeactivating(id)) return;
    for (const envelope of running.queued) this.#host.routing.deliver(id, envelope);
  }

  /** Delays the next start after repeated failures (exponential backoff). The first retry is immediate. */
  #delayRestart(id: string): void {
    const count = (this.#failures.get(id)?.count ?? 0) + 1;
    const delayMs = count < 2 ? 0 : Math.min(maxRestartDelayMs, 5000 * 2 ** (count - 2));
    this.#failures.set(id, { count, retryAt: Date.now() + delayMs });
  }
}
