/** Decides when the commands of a queue run. Both methods call `run` once. */
export interface Pace {
  /** For a command that has just arrived, with none before it: it may run immediately. */
  first(run: () => void): void;
  /** For one that has waited for the command before it. */
  next(run: () => void): void;
}

interface Command {
  code: string;
  run: () => void;
  next?: Command;
}

/** Runs commands one at a time, in the order they were added. One that throws doesn't stop the others. */
export class CommandQueue {
  readonly #pace: Pace;
  // A linked list: shifting an array of thousands moves them all.
  #first: Command | undefined;
  #last: Command | undefined;
  /** A command is running or scheduled. */
  #isBusy = false;

  constructor(pace: Pace = new FrameBudget()) {
    this.#pace = pace;
  }

  add(code: string, run: () => void): void {
    const command: Command = { code, run };
    if (this.#last) this.#last.next = command;
    else this.#first = command;
    this.#last = command;
    if (this.#isBusy) return;
    this.#isBusy = true;
    this.#pace.first(this.#runFirst);
  }

  /** Drops the commands that haven't run yet. */
  clear(): void {
    this.#first = undefined;
    this.#last = undefined;
  }

  readonly #runFirst = (): void => {
    const command = this.#first;
    this.#first = command?.next;
    if (!this.#first) this.#last = undefined;
    try {
      command?.run();
    } catch (error) {
      console.error(`The server command ${command?.code} failed: ${(error as Error).stack}`);
    }
    if (this.#first) this.#pace.next(this.#runFirst);
    else this.#isBusy = false;
  };
}

/**
 * How long commands may keep the page busy before it draws and handles input: as long as the last frame took, within
 * these limits. With a fixed time a slow computer would spend nearly all of it on drawing.
 */
const minBudgetMs = 10;
const maxBudgetMs = 100;
/** A window that isn't drawn, such as a minimized one, may get no animation frames without being `hidden`. */
const maxFrameDelayMs = 50;

/**
 * Gives commands a part of the time between two frames. Each runs in a task of its own, after the promises of the last.
 */
class FrameBudget implements Pace {
  /** When the budget is used up. Undefined if no command has run since the last frame. */
  #end: number | undefined;
  #budgetMs = minBudgetMs;
  #waiting: (() => void) | undefined;

  first(run: () => void): void {
    if (this.#hasTime()) this.#start(run);
    else this.#waiting = run;
  }

  next(run: () => void): void {
    // At the usual priority the browser would draw a frame between two commands. Input comes first all the same.
    if (this.#hasTime()) void scheduler.postTask(() => this.#start(run), { priority: "user-blocking" });
    else this.#waiting = run;
  }

  #hasTime(): boolean {
    return this.#end === undefined || performance.now() < this.#end;
  }

  #start(run: () => void): void {
    if (this.#end === undefined) {
      this.#end = performance.now() + this.#budgetMs;
      afterFrame(this.#renew, this.#budgetMs + maxFrameDelayMs);
    }
    run();
  }

  readonly #renew = (): void => {
    const run = this.#waiting;
    const frameMs = performance.now() - (this.#end ?? 0);
    this.#budgetMs = Math.min(Math.max(frameMs, minBudgetMs), maxBudgetMs);
    this.#end = undefined;
    this.#waiting = undefined;
    if (run) this.next(run);
  };
}

/** Calls `run` when the next frame has been drawn, or after `maxWaitMs`. */
function afterFrame(run: () => void, maxWaitMs: number): void {
  const onFrame = () => {
    clearTimeout(timer);
    cancelAnimationFrame(frame);
    void scheduler.postTask(run);
  };
  const timer = setTimeout(onFrame, document.hidden ? 0 : maxWaitMs);
  const frame = requestAnimationFrame(onFrame);
}
