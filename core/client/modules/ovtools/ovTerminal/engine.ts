/** Parses the commands typed into a terminal, runs them, and keeps their history. */

export interface TerminalCommand {
  run(...args: string[]): void;
  /** Description of the arguments for the list of commands, such as "<code> [args]". */
  args?: string;
}

interface EngineOptions<C extends TerminalCommand> {
  /** By name in lower case. Names may consist of several words. */
  commands: Readonly<Record<string, C>>;
  /** First words of the names that consist of several words. */
  multiWordPrefixes?: readonly string[];
  onUnknownCommand?(name: string, args: string[]): void;
  /** Maximum number of lines in the history. 0 means no limit. */
  historyLimit?: number;
}

export class TerminalEngine<C extends TerminalCommand> {
  readonly #options: EngineOptions<C>;
  /** Newest first. */
  #history: string[] = [];
  /** Index in the history of the displayed line, or -1 for the line being typed. */
  #position = -1;

  constructor(options: EngineOptions<C>) {
    this.#options = options;
  }

  /** Runs a line of input. */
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

  /**
   * Returns the next older or newer line of the history. Returns an empty text after the newest line, and `undefined`
   * if there is no other line.
   */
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
