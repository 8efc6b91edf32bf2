import { html, render, type TemplateResult } from "lit";
import { announce } from "../../../source/ui/announce.ts";
import { repeat } from "../../../source/ui/repeat.ts";
import { scheduleDraw } from "../../../source/ui/scheduleDraw.ts";
import { text } from "../../../source/ui/texts.ts";
import { transferRow } from "../../../source/ui/transferRow.ts";
import { whenPointerIdle } from "../../../source/ui/userActivity.ts";

/** The displayed state of a transfer. */
interface Shown {
  name: string;
  /** Progress such as "12 MB / 80 MB", or the current step. */
  state: string;
  /** Null if unknown. */
  percent: number | null;
}

type Direction = "upload" | "download";

/** A row in the list of transfers. */
export interface TransferView {
  show(changes: Partial<Shown>): void;
  /** Removes the row after a transfer that succeeded or was cancelled. */
  end(): void;
  /** Shows an error until the user dismisses it or retries. `onClosed` is called in both cases. */
  fail(problem: string, retry?: () => void, onClosed?: () => void): void;
}

interface Row extends Shown {
  icon: Direction;
  /** Display name of the target, because the user may have switched to another dialog. */
  targetName: string;
  cancel(): void;
  /**
   * The transfer has ended, but its row stays until the pointer is idle. Otherwise another row could move under the
   * pointer just before a click.
   */
  hasEnded: boolean;
  problem?: string;
  retry?: (() => void) | undefined;
  onClosed?: (() => void) | undefined;
}

/** The list of a view's transfers. Each of them can be cancelled at any time. */
export class OvVisualisation {
  /** Inserted into the page by the owner. Redraws itself. */
  readonly element = document.createElement("div");
  readonly #rows = new Set<Row>();
  readonly #onToggle: () => void;
  readonly #onFocusLost: () => void;
  readonly #draw = scheduleDraw(() => {
    const rows = repeat(
      this.#rows,
      (row) => row,
      (row) => (row.problem === undefined ? this.#drawRunning(row) : this.#drawFailed(row, row.problem)),
    );
    const focused = this.element.querySelector<HTMLElement>(":focus");
    render(html`${rows}`, this.element);
    // Moving an element in the page removes its focus, too.
    if (focused?.isConnected) focused.focus();
    else if (focused) this.#onFocusLost();
  });

  /** `onToggle`: the list has appeared or disappeared. `onFocusLost`: a row that had the focus was removed. */
  constructor(onToggle: () => void = () => {}, onFocusLost: () => void = () => {}) {
    this.element.className = "ov-transfers";
    this.#onToggle = onToggle;
    this.#onFocusLost = onFocusLost;
  }

  get isShown(): boolean {
    return this.#rows.size > 0;
  }

  /** Whether no transfer is running, and no error is shown. */
  get isEmpty(): boolean {
    return [...this.#rows].every(({ hasEnded }) => hasEnded);
  }

  begin(icon: Direction, name: string, cancel: () => void, targetName = ""): TransferView {
    let isCancelled = false;
    const row: Row = {
      ...{ icon, name, targetName, state: "", percent: null, hasEnded: false },
      cancel: () => {
        isCancelled = true;
        cancel();
        if (row.hasEnded) this.#remove(row);
      },
    };
    this.#rows.add(row);
    if (this.#rows.size === 1) this.#onToggle();
    this.#draw();
    return {
      show: (changes) => {
        Object.assign(row, changes);
        this.#draw();
      },
      end: () => {
        row.hasEnded = true;
        if (isCancelled) this.#remove(row);
        else whenPointerIdle(() => this.#remove(row));
      },
      fail: (reason, retry, onClosed) => {
        const problem = targetName ? `${targetName}: ${reason}` : reason;
        Object.assign(row, { problem, retry, onClosed });
        announce(`${row.name}: ${problem}`);
        this.#draw();
      },
    };
  }

  /** Cancels all transfers and removes their rows. */
  clear(): void {
    for (const row of this.#rows) {
      if (row.problem === undefined) row.cancel();
      this.#remove(row);
    }
  }

  #remove(row: Row): void {
    if (!this.#rows.delete(row)) return;
    this.#draw();
    if (!this.isShown) this.#onToggle();
  }

  #drawRunning({ icon, name, targetName, state: note, percent, cancel }: Row): TemplateResult {
    const button = { icon: "times", label: text("cancel"), run: cancel };
    const title = targetName ? `${targetName}: ${name}` : name;
    return transferRow({ icon, title, note, percent, button });
  }

  #drawFailed(row: Row, problem: string): TemplateResult {
    const { icon, name: title, retry, onClosed } = row;
    const dismiss = () => {
      this.#remove(row);
      onClosed?.();
    };
    const onRetry = () => {
      // On a busy page, the removed row may still be visible and receive a second click.
      if (!this.#rows.has(row)) return;
      retry?.();
      dismiss();
    };
    const note = html`<span class="ov-transfer-problem">${problem}</span>`;
    const button = [{ icon: "times", label: text("transfer.dismiss"), run: dismiss }];
    if (retry) button.unshift({ icon: "repeat", label: text("transfer.again"), run: onRetry });
    return transferRow({ icon, title, note, button });
  }
}
