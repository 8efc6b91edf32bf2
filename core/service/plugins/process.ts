import type { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { utilityProcess } from "electron";
import { floodLimit, ovPluginMsg, type PluginEnvelope } from "../../client/modules/cmd/pluginMsg.ts";
import { warn } from "../quorlConsole.ts";
import { ProcessOutput } from "./output.ts";

/** How the desktop shell starts a program that talks with the host. */
export type ForkProcess = typeof utilityProcess.fork;

/** The program that loads a plugin's background module; it lies beside this file, which a release has as JavaScript. */
const bootstrap = fileURLToPath(new URL(import.meta.url.replace(/process(\.\w+)$/, "bootstrap$1")));

const floodTime = 5000;
const lastWait = 1000;

interface ProcessOptions {
  id: string;
  fork: ForkProcess;
  /** The plugin's background module. */
  modulePath: string;
  onMessage(envelope: unknown): void;
  /** `fault` tells why the host has ended the process, if it has. */
  onExit(code: number, fault: string): void;
}

/** The process in which one plugin works in the background. */
export class PluginProcess {
  readonly exited: Promise<void>;
  readonly output: ProcessOutput;
  readonly #id: string;
  readonly #child: Electron.UtilityProcess;
  /** It has been asked to end, and hears nothing more. */
  isStopping = false;
  #hasExited = false;
  #fault = "";
  #heard = 0;
  #pongs: (() => void)[] = [];

  constructor({ id, fork, modulePath, onMessage, onExit }: ProcessOptions) {
    this.#id = id;
    this.#child = fork(bootstrap, [id, modulePath], {
      serviceName: `ov-plugin-${id}`,
      stdio: ["ignore", "pipe", "pipe"],
    });
    const { stdout, stderr } = this.#child as { stdout: Readable | null; stderr: Readable | null };
    this.output = new ProcessOutput(id, stdout, stderr);
    this.#child.on("message", (message) => this.#take(message, onMessage));
    this.exited = new Promise((resolve) => {
      this.#child.once("exit", (code) => {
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

  /** Asks the process to end, and ends it when it has not done so in time. */
  async stop(graceMs: number): Promise<void> {
    if (this.#hasExited) return;
    if (!this.isStopping) this.send({ type: ovPluginMsg.std.shutdown, payload: {} });
    this.isStopping = true;
    await Promise.race([this.exited, wait(graceMs, undefined, { ref: false })]);
    if (this.#hasExited) return;
    warn(`[plugin:${this.#id}] bg process forced kill after ${graceMs}ms grace`);
    this.#fault ||= "did not end when it was asked to";
    this.#kill();
    // Its files are free once it has gone.
    await Promise.race([this.exited, wait(lastWait, undefined, { ref: false })]);
  }

  /** Ends a process that does harm. Nothing that it has still sent counts. */
  end(fault: string): void {
    if (this.#hasExited || this.#fault) return;
    this.#fault = fault;
    warn(`[plugin:${this.#id}] ${fault}: ended`);
    this.#kill();
  }

  /** Whether the process still handles messages. */
  async answers(patience: number): Promise<boolean> {
    if (this.#hasExited) return false;
    const pong = new Promise<true>((resolve) => this.#pongs.push(() => resolve(true)));
    this.send({ type: "ping" });
    return Promise.race([pong, wait(patience, false, { ref: false })]);
  }

  #take(message: unknown, onMessage: ProcessOptions["onMessage"]): void {
    if (this.#fault) return;
    if (this.#heard === 0)
      setTimeout(() => {
        this.#heard = 0;
      }, floodTime).unref();
    this.#heard++;
    const { type, pluginId } = (message ?? {}) as Partial<PluginEnvelope>;
    if (this.#heard > floodLimit) this.end(`sent more than ${floodLimit} messages within ${floodTime / 1000} seconds`);
    else if (type === "pong" && !pluginId) for (const heard of this.#pongs.splice(0)) heard();
    else onMessage(message);
  }

  /** A process that is caught in a loop hears no polite signal. */
  #kill(): void {
    if (this.#child.pid) process.kill(this.#child.pid, "SIGKILL");
  }
}
