/**
 * Keyboard control for a list whose rows are `[role=option]`: the arrows, Home and End move the focus, Enter and the
 * space bar click a row. To be used as the list's `keydown` handler; one row has the tabindex 0, the others -1.
 */
export function rowKeys(event: KeyboardEvent): void {
  const list = event.currentTarget as HTMLElement;
  const row = (event.target as Element).closest<HTMLElement>("[role=option]");
  if (!row || event.ctrlKey || event.altKey || event.metaKey) return;
  if (event.key === "Enter" || event.key === " ") {
    event.preventDefault();
    row.click();
    return;
  }
  const rows = [...list.querySelectorAll<HTMLElement>("[role=option]")];
  const at = rows.indexOf(row);
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  rows[next]?.focus();
}

/**
 * Keyboard control for a grid of buttons: the arrows move the focus. A key that leads out of the grid isn't handled
 * here.
 */
export function gridKeys(event: KeyboardEvent): void {
  const cell = event.target as HTMLElement;
  const cells = [...(event.currentTarget as Element).querySelectorAll("button")];
  const at = cells.indexOf(cell as HTMLButtonElement);
  const isBelow = ({ offsetLeft }: HTMLElement) => offsetLeft === cell.offsetLeft;
  const next = {
    ArrowLeft: cells[at - 1],
    ArrowRight: cells[at + 1],
    ArrowUp: cells.slice(0, at).findLast(isBelow),
    ArrowDown: cells.slice(at + 1).find(isBelow),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  event.stopPropagation();
  next.focus();
}
