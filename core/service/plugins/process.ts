import type { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { utilityProcess } from "electron";
import { maxMessageBurst, ovPluginMsg, type PluginEnvelope } from "../../client/modules/cmd/pluginMsg.ts";
import { warn } from "../quorlConsole.ts";
import { ProcessOutput } from "./output.ts";

/** Starts a script in a process of its own that exchanges messages with the host. */
export type ForkProcess = typeof utilityProcess.fork;

/**
 * The script that loads a plugin's background module. It is next to this file and has the same extension: ".js" in a
 * release.
 */
const bootstrap = fileURLToPath(new URL(import.meta.url.replace(/process(\.\w+)$/, "bootstrap$1")));

const burstPeriodMs = 5000;
const killTimeoutMs = 1000;
/** Longer than the pauses of a process that is throttled. */
const outputTimeoutMs = 2000;

interface ProcessOptions {
  id: string;
  fork: ForkProcess;
  modulePath: string;
  onMessage(envelope: unknown): void;
  /** `fault` is the reason if the host has killed the process, otherwise "". */
  onExit(code: number, fault: string): void;
}

/** The background process of one plugin. */
export class PluginProcess {
  readonly exited: Promise<void>;
  readonly output: ProcessOutput;
  readonly #id: string;
  readonly #child: Electron.UtilityProcess;
  /** Set after the process was asked to shut down, or has ended. It handles no more messages then. */
  isStopping = false;
  #hasExited = false;
  #fault = "";
  #messageCount = 0;
  #pongs: (() => void)[] = [];

  constructor({ id, fork, modulePath, onMessage, onExit }: ProcessOptions) {
    this.#id = id;
    this.#child = fork(bootstrap, [id, modulePath], {
      serviceName: `ov-plugin-${id}`,
      stdio: ["ignore", "pipe", "pipe"],
    });
    const { stdout, stderr } = this.#child as { stdout: Readable | null; stderr: Readable | null };
    this.output = new ProcessOutput(id, stdout, stderr);
    this.#child.on("message", (message) => this.#handleMessage(message, onMessage));
    this.exited = new Promise((resolve) => {
      this.#child.once("exit", async (code) => {
        this.isStopping = true;
        // The last words of a crashed process say why. Another process that it has started may keep the output open.
        if (code !== 0 && !this.#fault)
          await Promise.race([this.output.ended, wait(outputTimeoutMs, undefined, { ref: false })]);
        this.#hasExited = true;
        resolve();
        onExit(code, this.#fault);
      });
    });
  }

  send(envelope: PluginEnvelope): void {
    if (this.#hasExited) throw new Error("plugin process is stopped");
    this.#child.postMessage(envelope);
  }

  /** Asks the process to shut down, and kills it if it hasn't done so after `graceMs`. */
  async stop(graceMs: number): Promise<void> {
    if (this.#hasExited) return;
    if (!this.isStopping) this.send({ type: ovPluginMsg.std.shutdown, payload: {} });
    this.isStopping = true;
    await Promise.race([this.exited, wait(graceMs, undefined, { ref: false })]);
    if (!this.#child.pid) return this.exited;
    warn(`[plugin:${this.#id}] bg process forced kill after ${graceMs}ms grace`);
    this.#fault ||= "did not end when it was asked to";
    this.#sendKillSignal();
    // Its files can't be replaced or deleted before it has exited.
    await Promise.race([this.exited, wait(killTimeoutMs, undefined, { ref: false })]);
  }

  /** Kills a harmful process. Messages that it has already sent are ignored. */
  kill(fault: string): void {
    if (this.#hasExited || this.#fault) return;
    this.#fault = fault;
    warn(`[plugin:${this.#id}] ${fault}: ended`);
    this.#sendKillSignal();
  }

  /** Whether the process still handles messages. */
  async respondsWithin(timeoutMs: number): Promise<boolean> {
    if (this.#hasExited) return false;
    const pong = new Promise<true>((resolve) => this.#pongs.push(() => resolve(true)));
    this.send({ type: "ping" });
    return Promise.race([pong, wait(timeoutMs, false, { ref: false })]);
  }

  #handleMessage(message: unknown, onMessage: ProcessOptions["onMessage"]): void {
    if (this.#fault) return;
    if (this.#messageCount === 0)
      setTimeout(() => {
        this.#messageCount = 0;
      }, burstPeriodMs).unref();
    this.#messageCount++;
    const { type, pluginId } = (message ?? {}) as Partial<PluginEnvelope>;
    if (this.#messageCount > maxMessageBurst)
      this.kill(`sent more than ${maxMessageBurst} messages within ${burstPeriodMs / 1000} seconds`);
    else if (type === "pong" && !pluginId) for (const resolvePong of this.#pongs.splice(0)) resolvePong();
    else onMessage(message);
  }

  /** SIGKILL, because a process in an endless loop doesn't handle other signals. */
  #sendKillSignal(): void {
    if (this.#child.pid) process.kill(this.#child.pid, "SIGKILL");
  }
}
