/**
 * The keys of a list whose rows are `[role=option]`: the arrows, Home and End move between the rows, Enter and the space
 * bar click one. For the list's `keydown`; one row has the tabindex 0, the others -1.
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
