import { html, render, type TemplateResult } from "lit";
import { announce } from "../../../source/ui/announce.ts";
import { repeat } from "../../../source/ui/repeat.ts";
import { scheduleDraw } from "../../../source/ui/scheduleDraw.ts";
import { text, words } from "../../../source/ui/texts.ts";
import { transferRow } from "../../../source/ui/transferRow.ts";
import { whenPointerIdle } from "../../../source/ui/userActivity.ts";

/** What is seen of a transfer. */
interface Shown {
  name: string;
  /** "12 MB / 80 MB", or what happens just now. */
  state: string;
  /** Null while nobody knows. */
  percent: number | null;
}

type Direction = "upload" | "download";

/** A row of the strip. */
export interface TransferView {
  show(news: Partial<Shown>): void;
  /** It has ended, and there is nothing to say about it. */
  end(): void;
  /** It has ended before its aim. The row stays until the user has seen why, or tries again; `closed` hears of both. */
  fail(problem: string, again?: () => void, closed?: () => void): void;
}

interface Row extends Shown {
  icon: Direction;
  /** To whom it goes: the row may be seen beside the words for somebody else. */
  place: string;
  cancel(): void;
  /** It has ended, and stands there until the mouse rests: nothing else comes under a hand that is about to press. */
  isOver: boolean;
  problem?: string;
  again?: (() => void) | undefined;
  closed?: (() => void) | undefined;
}

/** The strip that shows the transfers of a view: each can be cancelled at every moment. */
export class OvVisualisation {
  /** Its owner gives it a place; it draws itself. */
  readonly element = document.createElement("div");
  readonly #rows = new Set<Row>();
  readonly #changed: () => void;
  readonly #left: () => void;
  readonly #draw = scheduleDraw(() => {
    const rows = repeat(
      this.#rows,
      (row) => row,
      (row) => (row.problem === undefined ? this.#running(row) : this.#failed(row, row.problem)),
    );
    const focused = this.element.querySelector<HTMLElement>(":focus");
    render(html`${rows}`, this.element);
    // Also a row that was only moved has lost it.
    if (focused?.isConnected) focused.focus();
    else if (focused) this.#left();
  });

  /** `changed`: the strip has come, or is gone. `left`: a row with the focus has gone. */
  constructor(changed: () => void = () => {}, left: () => void = () => {}) {
    this.element.className = "ov-transfers";
    this.#changed = changed;
    this.#left = left;
  }

  get isShown(): boolean {
    return this.#rows.size > 0;
  }

  /** Nothing is under way, nor waits for its user. */
  get isEmpty(): boolean {
    return [...this.#rows].every(({ isOver }) => isOver);
  }

  begin(icon: Direction, name: string, cancel: () => void, place = ""): TransferView {
    let isCancelled = false;
    const row: Row = {
      ...{ icon, name, place, state: "", percent: null, isOver: false },
      cancel: () => {
        isCancelled = true;
        cancel();
        if (row.isOver) this.#remove(row);
      },
    };
    this.#rows.add(row);
    if (this.#rows.size === 1) this.#changed();
    this.#draw();
    return {
      show: (news) => {
        Object.assign(row, news);
        this.#draw();
      },
      end: () => {
        row.isOver = true;
        if (isCancelled) this.#remove(row);
        else whenPointerIdle(() => this.#remove(row));
      },
      fail: (reason, again, closed) => {
        const problem = place ? `${place}: ${reason}` : reason;
        Object.assign(row, { problem, again, closed });
        announce(`${row.name}: ${problem}`);
        this.#draw();
      },
    };
  }

  /** Cancels whatever is under way. */
  clear(): void {
    for (const row of this.#rows) {
      if (row.problem === undefined) row.cancel();
      this.#remove(row);
    }
  }

  #remove(row: Row): void {
    if (!this.#rows.delete(row)) return;
    this.#draw();
    if (!this.isShown) this.#changed();
  }

  #running({ icon, name, place, state: note, percent, cancel }: Row): TemplateResult {
    const button = { icon: "times", label: words.cancel, run: cancel };
    const title = place ? `${place}: ${name}` : name;
    return transferRow({ icon, title, note, percent, button });
  }

  #failed(row: Row, problem: string): TemplateResult {
    const { icon, name: title, again, closed } = row;
    const dismiss = () => {
      this.#remove(row);
      closed?.();
    };
    const tryAgain = () => {
      // The second click of two, while a busy page still shows the row.
      if (!this.#rows.has(row)) return;
      again?.();
      dismiss();
    };
    const note = html`<span class="ov-transfer-problem">${problem}</span>`;
    const button = [{ icon: "times", label: text("transfer.dismiss"), run: dismiss }];
    if (again) button.unshift({ icon: "repeat", label: text("transfer.again"), run: tryAgain });
    return transferRow({ icon, title, note, button });
  }
}
