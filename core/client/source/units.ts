/**
 * Creates the page's units, one after the other: each gets the scope that all share and the units that it works with,
 * which therefore stand above it. Whoever is created can already ask everyone above.
 */
import { ovComponents } from "../modules/ovtools/other/ovComponents.ts";

export function startUnits(): void {
  const root = ovComponents.root;
  void root;
}
