import { until } from "../until.ts";

/** Stores the commands that have arrived until a test reads them. */
export class Mailbox {
  readonly #arrived: [code: string, data: unknown][] = [];

  put(code: string, data: unknown): void {
    this.#arrived.push([code, data]);
  }

  /** Resolves with the next command of this code, even if it has already arrived. */
  async next<Data>(code: string): Promise<Data> {
    const [, data] = await until(`the command ${code}`, () => {
      const index = this.#arrived.findIndex(([arrived]) => arrived === code);
      return index >= 0 && this.#arrived.splice(index, 1)[0];
    });
    return data as Data;
  }

  /** The codes of commands that weren't read. */
  get unread(): string[] {
    return this.#arrived.map(([code]) => code);
  }
}
