import { type ChildProcess, fork } from "node:child_process";
import { EventEmitter } from "node:events";
import { constants } from "node:os";
import type { Readable } from "node:stream";

interface ForkOptions {
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  stdio?: ("pipe" | "ignore" | "inherit")[];
}

const parentPort = new URL("./parentPort.mjs", import.meta.url).href;

/** A Node.js process next to the host. Messages are cloned, so dates, bytes and maps are preserved. */
class UtilityProcess extends EventEmitter {
  readonly #child: ChildProcess;

  constructor(
    program: string,
    args: string[],
    { env = process.env, cwd, stdio = ["ignore", "inherit", "inherit"] }: ForkOptions,
  ) {
    super();
    // Replaces the host's own Node.js arguments, which would load this shell into the child as well.
    const execArgv = ["--import", parentPort];
    const child = fork(program, args, { env, cwd, execArgv, serialization: "advanced", stdio: [...stdio, "ipc"] });
    this.#child = child;
    child.on("message", (message) => this.emit("message", message));
    child.once("spawn", () => this.emit("spawn"));
    child.once("exit", (code, signal) => this.#end(code ?? constants.signals[signal ?? "SIGKILL"]));
    child.on("error", (failure) => {
      // A message that arrives after the child's end is lost. A child that couldn't start counts as ended.
      if (!child.pid) this.#end((failure as NodeJS.ErrnoException).errno ?? 1);
    });
  }

  get pid(): number | undefined {
    return this.#child.exitCode === null && this.#child.signalCode === null ? this.#child.pid : undefined;
  }

  get stdout(): Readable | null {
    return this.#child.stdout;
  }

  get stderr(): Readable | null {
    return this.#child.stderr;
  }

  postMessage(message: unknown): void {
    if (this.#child.connected) this.#child.send(message as object);
  }

  kill = (): boolean => this.#child.kill();

  #end(code: number): void {
    this.emit("exit", code);
  }
}

export const utilityProcess = {
  fork: (program: string, args: string[] = [], options: ForkOptions = {}) => new UtilityProcess(program, args, options),
};
