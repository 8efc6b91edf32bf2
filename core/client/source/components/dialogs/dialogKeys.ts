import type { HotkeyBinding } from "../../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovConst } from "../../service/ovConst.ts";

/** Limits how fast a key that is held down goes through the dialogs. */
const minStepIntervalMs = 70;

const { tab, pageup, pagedown } = ovConst.keyCodes;

/** The hotkeys that go from dialog to dialog. */
export function dialogKeys(step: (forward: boolean) => void): HotkeyBinding[] {
  let last = Number.NEGATIVE_INFINITY;
  const go =
    (forward: boolean) =>
    ({ timeStamp, repeat }: KeyboardEvent) => {
      if (timeStamp - last < minStepIntervalMs) return;
      step(forward);
      // A busy page gets its key events late. Each key press counts, but not what a held key has repeated meanwhile.
      last = repeat ? performance.now() : timeStamp;
    };
  return [
    { key: tab, ctrlKey: true, func: go(true) },
    { key: pagedown, ctrlKey: true, func: go(true) },
    { key: pageup, ctrlKey: true, func: go(false) },
    { key: tab, ctrlKey: true, shiftKey: true, func: go(false) },
    // Outside of the conversation, Shift+Tab moves the focus back as usual.
    { key: tab, shiftKey: true, func: (event) => !isWriting() || go(false)(event) },
  ];
}

function isWriting(): boolean {
  const active = document.activeElement;
  return !active || active === document.body || active.matches("#ChatFrame textarea, #ChatFrame [contenteditable]");
}

/**
 * Returns the entry after or before the given one, and starts again at the end. Without one, returns the first or the
 * last.
 */
export function neighbour<T>(order: readonly T[], from: T | undefined, forward: boolean): T | undefined {
  const at = from === undefined ? -1 : order.indexOf(from);
  if (forward) return order[(at + 1) % order.length];
  return order[at <= 0 ? order.length - 1 : at - 1];
}
