import type { HotkeyBinding } from "../../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovConst } from "../../service/ovConst.ts";

/** Keys held down would otherwise rush through the dialogs. */
const stepPause = 70;

const { tab, pageup, pagedown } = ovConst.keyCodes;

/** The keys that go from dialog to dialog. */
export function dialogKeys(step: (forward: boolean) => void): HotkeyBinding[] {
  let last = Number.NEGATIVE_INFINITY;
  const go =
    (forward: boolean) =>
    ({ timeStamp, repeat }: KeyboardEvent) => {
      if (timeStamp - last < stepPause) return;
      step(forward);
      // A busy page hears late of its keys: all that were pressed count, but not what one held down has repeated meanwhile.
      last = repeat ? performance.now() : timeStamp;
    };
  return [
    { key: tab, ctrlKey: true, func: go(true) },
    { key: pagedown, ctrlKey: true, func: go(true) },
    { key: pageup, ctrlKey: true, func: go(false) },
    { key: tab, ctrlKey: true, shiftKey: true, func: go(false) },
    // Elsewhere than in a conversation the combination goes back through the controls, as everywhere.
    { key: tab, shiftKey: true, func: (event) => !isWriting() || go(false)(event) },
  ];
}

function isWriting(): boolean {
  const active = document.activeElement;
  return !active || active === document.body || active.matches("#ChatFrame textarea, #ChatFrame [contenteditable]");
}

/** The entry after or before the given one, round and round; without one the first or the last. */
export function neighbour<T>(order: readonly T[], from: T | undefined, forward: boolean): T | undefined {
  const at = from === undefined ? -1 : order.indexOf(from);
  if (forward) return order[(at + 1) % order.length];
  return order[at <= 0 ? order.length - 1 : at - 1];
}
