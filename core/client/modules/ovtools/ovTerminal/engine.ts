/** What a terminal makes of typed lines: commands with their arguments, and a history of what was typed. */

export interface TerminalCommand {
  run(...args: string[]): void;
  /** What stands for its arguments in lists: "<code> [args]". */
  args?: string;
}

interface EngineOptions<C extends TerminalCommand> {
  /** By lower-case names; a command of several words has them all. */
  commands: Readonly<Record<string, C>>;
  /** First words of commands that have several. */
  multiWordPrefixes?: readonly string[];
  onUnknownCommand?(name: string, args: string[]): void;
  /** 0 for all. */
  historyLimit?: number;
}

export class TerminalEngine<C extends TerminalCommand> {
  readonly #options: EngineOptions<C>;
  /** Newest first. */
  #history: string[] = [];
  /** Where the user stands in the history; -1 for the line that he is writing. */
  #position = -1;

  constructor(options: EngineOptions<C>) {
    this.#options = options;
  }

  /** Runs a line as if it had been typed. */
  runCommand(typed: string): void {
    const line = typed.trim();
    if (!line) return;
    this.#remember(line);
    const { commands, multiWordPrefixes = [], onUnknownCommand } = this.#options;
    const [first = "", ...rest] = line.split(" ");
    const isLong = multiWordPrefixes.includes(first.toLowerCase());
    const [name, args] = isLong ? [line, []] : [first.toLowerCase(), rest];
    if (Object.hasOwn(commands, name)) commands[name]?.run(...args);
    else onUnknownCommand?.(name, args);
  }

  get history(): readonly string[] {
    return this.#history;
  }

  /** The next older or newer line; empty after the newest, nothing where there is no other. */
  recall(older: boolean): string | undefined {
    if (older) {
      this.#position = Math.min(this.#position + 1, this.#history.length - 1);
      return this.#history[this.#position];
    }
    if (this.#position < 0) return undefined;
    this.#position--;
    return this.#history[this.#position] ?? "";
  }

  #remember(line: string): void {
    const limit = this.#options.historyLimit || Number.POSITIVE_INFINITY;
    this.#history = [line, ...this.#history.filter((other) => other !== line)].slice(0, limit);
    this.#position = -1;
  }
}
