/**
 * The keyboard shortcuts of the window. Views don't listen for keys themselves: they register named presets, each with
 * a list of bindings for one node.
 *
 * - If an inner node handles a key, outer nodes don't get it.
 * - A modal preset disables all earlier presets. A binding with `lockPrev` only disables earlier bindings of its own
 *   key combination.
 * - Presets that a handler adds or removes only take effect after the key event, so that the same key can't trigger a
 *   binding of a view that it has just opened.
 */
import { RandomHash } from "./base/data.ts";
import { registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    HotkeyManager: typeof HotkeyManager;
    /** The only instance in the window. */
    _hotkeys?: HotkeyManager;
  }
}

export interface HotkeyBinding {
  /** The key code, see `keyCodes` of `ovConst`. */
  key: number;
  ctrlKey?: boolean;
  shiftKey?: boolean;
  altKey?: boolean;
  /** If the result is truthy, the browser's default action is not prevented. */
  func: (event: KeyboardEvent, node: EventTarget) => unknown;
  /** Disables the same combination in all presets that are already registered. */
  lockPrev?: boolean;
  /** Prevents the browser's default action even while a modal preset disables this binding. */
  skipDefault?: boolean;
}

interface Binding extends HotkeyBinding {
  combination: string;
  /** The number of later presets that disable this binding. */
  locked: number;
}

interface Preset {
  name: string;
  target: EventTarget;
  bindings: Binding[];
  /** The bindings of other presets that this one disables. */
  locks: Binding[];
  level: number;
  modal: boolean;
  /** Removal was requested, and happens after the current key event. */
  inactive: boolean;
}

type Change =
  | { kind: "add"; name: string; bindings: Binding[]; target: EventTarget; modal: boolean }
  | { kind: "remove"; name: string }
  | { kind: "clearLevel"; level: number };

/** Key events that an inner node has already handled. */
const handled = new WeakSet<Event>();

export class HotkeyManager {
  readonly #presets = new Map<string, Preset>();
  readonly #byCombination = new Map<string, { preset: Preset; binding: Binding }[]>();
  readonly #listeners = new Map<EventTarget, { presets: number; listener: (event: Event) => void }>();
  readonly #markers = new WeakMap<EventTarget, string>();
  readonly #pendingChanges: Change[] = [];
  #topLevel = 0;
  #levels = 0;
  #depth = 0;
  #disabled = 0;
  #debug: boolean;

  constructor(debug = false) {
    this.#debug = debug;
  }

  /** Returns false and logs the reason if the preset is refused. `modal` disables all presets below this one. */
  addPreset(
    name: string,
    bindings: readonly HotkeyBinding[],
    target: EventTarget | null | undefined,
    modal = false,
  ): boolean {
    const own = bindings.map((binding) => ({
      ...binding,
      combination: combinationOf(binding.key, binding),
      locked: 0,
    }));
    if (!target) return refuse(name, "no target");
    if (new Set(own.map(({ combination }) => combination)).size < own.length) {
      return refuse(name, "duplicate key in preset");
    }
    if (this.isRegistered(name)) return refuse(name, "name already registered");
    this.#change({ kind: "add", name, bindings: own, target, modal });
    return true;
  }

  removePreset(name: string): boolean {
    if (!this.isRegistered(name)) return false;
    this.#deactivate((preset) => preset.name === name);
    this.#change({ kind: "remove", name });
    return true;
  }

  isRegistered(name: string): boolean {
    const last = this.#pendingChanges.findLast((change) => change.kind !== "clearLevel" && change.name === name);
    return last ? last.kind === "add" : this.#presets.get(name)?.inactive === false;
  }

  /** Whether any preset has a binding for this key, even a disabled one. */
  isBound(event: KeyboardEvent): boolean {
    return this.#byCombination.has(combinationOf(event.keyCode, event));
  }

  /** Removes all presets of this level and above. The first modal preset has level 1. */
  clearPresetLevel(level: number): void {
    this.#deactivate((preset) => preset.level >= level);
    this.#change({ kind: "clearLevel", level });
  }

  /** Disables all handlers until `enable` has been called as often as `disable`. */
  disable(): void {
    this.#disabled++;
  }

  enable(): void {
    this.#disabled = Math.max(this.#disabled - 1, 0);
  }

  debug(on: boolean): void {
    this.#debug = on;
    console.log(`HotkeyManager debugger is ${on ? "on" : "off"}`);
  }

  showPresetList(): void {
    console.log("showPresetList");
    for (const preset of this.#presets.values()) console.log(preset);
  }

  /** Finds presets that bind the same combination on the same node and level, so that all their handlers run. */
  findCollisions(): { bucket: string; names: string[] }[] {
    const buckets = new Map<string, string[]>();
    for (const [combination, entries] of this.#byCombination) {
      for (const { preset } of entries) {
        if (preset.inactive) continue;
        const bucket = `${combination}|${this.#markers.get(preset.target)}|${preset.level}`;
        buckets.set(bucket, [...(buckets.get(bucket) ?? []), preset.name]);
      }
    }
    return [...buckets].flatMap(([bucket, names]) => (names.length > 1 ? [{ bucket, names }] : []));
  }

  #handle(event: KeyboardEvent, node: EventTarget): void {
    this.#depth++;
    try {
      const entries = (this.#byCombination.get(combinationOf(event.keyCode, event)) ?? []).filter(
        ({ preset }) => preset.target === node,
      );
      if (this.#disabled) {
        if (entries.some(({ preset }) => !preset.inactive)) event.preventDefault();
      } else if (!handled.has(event) && this.#run(entries, event, node)) {
        event.preventDefault();
      }
    } finally {
      this.#depth--;
      this.#applyChanges();
    }
  }

  /**
   * Runs the handlers. Returns whether to prevent the browser's default action, which the last active binding decides.
   */
  #run(entries: { preset: Preset; binding: Binding }[], event: KeyboardEvent, node: EventTarget): boolean {
    let prevent = false;
    for (const { preset, binding } of entries) {
      if (preset.inactive) continue;
      if (preset.level < this.#topLevel) {
        prevent = binding.skipDefault === true;
      } else if (binding.locked === 0) {
        handled.add(event);
        prevent = !binding.func(event, node);
      }
    }
    return prevent;
  }

  #change(change: Change): void {
    this.#pendingChanges.push(change);
    this.#applyChanges();
  }

  #applyChanges(): void {
    while (this.#depth === 0) {
      const change = this.#pendingChanges.shift();
      if (!change) return;
      if (change.kind === "add") {
        this.#add(change);
      } else {
        const matches = ({ name, level }: Preset) =>
          change.kind === "remove" ? name === change.name : level >= change.level;
        for (const preset of [...this.#presets.values()].filter(matches)) this.#remove(preset);
      }
    }
  }

  #add({ name, bindings, target, modal }: Extract<Change, { kind: "add" }>): void {
    const level = modal ? ++this.#levels : this.#isCovered(target) ? 0 : this.#topLevel;
    const preset: Preset = { name, target, bindings, locks: [], level, modal, inactive: false };
    for (const binding of bindings) {
      const entries = this.#byCombination.get(binding.combination) ?? [];
      if (binding.lockPrev) preset.locks.push(...entries.map((entry) => entry.binding));
      this.#byCombination.set(binding.combination, [...entries, { preset, binding }]);
    }
    for (const binding of preset.locks) binding.locked++;
    this.#presets.set(name, preset);
    this.#updateTopLevel();
    this.#listen(target);
    if (this.#debug) this.#report(preset);
  }

  /** Presets that are added behind an open modal window stay disabled until it is closed. */
  #isCovered(target: EventTarget): boolean {
    return [...this.#presets.values()].some((preset) => preset.modal && !preset.inactive && preset.target === target);
  }

  #remove(preset: Preset): void {
    if (this.#debug) console.log(`- Removing preset: ${preset.name}`);
    for (const { combination } of preset.bindings) {
      const left = this.#byCombination.get(combination)?.filter((entry) => entry.preset !== preset) ?? [];
      if (left.length) this.#byCombination.set(combination, left);
      else this.#byCombination.delete(combination);
    }
    for (const binding of preset.locks) binding.locked--;
    this.#presets.delete(preset.name);
    if (preset.modal) this.#lowerLevel(preset.level);
    this.#updateTopLevel();
    const record = this.#listeners.get(preset.target);
    if (record && --record.presets === 0) {
      preset.target.removeEventListener("keydown", record.listener);
      this.#listeners.delete(preset.target);
    }
  }

  #listen(target: EventTarget): void {
    if (!this.#markers.has(target)) this.#markers.set(target, RandomHash(10));
    let record = this.#listeners.get(target);
    if (!record) {
      record = { presets: 0, listener: (event) => this.#handle(event as KeyboardEvent, target) };
      this.#listeners.set(target, record);
      target.addEventListener("keydown", record.listener);
    }
    record.presets++;
  }

  #deactivate(matches: (preset: Preset) => boolean): void {
    for (const preset of this.#presets.values()) if (matches(preset)) preset.inactive = true;
    this.#updateTopLevel();
  }

  /**
   * Moves presets that were added behind a closed modal window to the next lower level. Otherwise they would disable
   * the presets there.
   */
  #lowerLevel(level: number): void {
    const presets = [...this.#presets.values()];
    const below = Math.max(0, ...presets.map((preset) => preset.level).filter((other) => other < level));
    for (const preset of presets) if (preset.level === level) preset.level = below;
  }

  #updateTopLevel(): void {
    const active = [...this.#presets.values()].filter(({ inactive }) => !inactive);
    this.#topLevel = Math.max(0, ...active.map(({ level }) => level));
  }

  #report(preset: Preset): void {
    console.log("addPreset:", preset);
    for (const { bucket, names } of this.findCollisions()) {
      if (!names.includes(preset.name)) continue;
      console.warn(`HotkeyManager: "${preset.name}" collides on ${bucket} with: ${names.join(", ")}`);
    }
  }
}

/** Returns a string such as "ctrl+shift+13", or an empty one without a key code. */
function combinationOf(key: number, held: Pick<HotkeyBinding, "ctrlKey" | "shiftKey" | "altKey">): string {
  if (!key) return "";
  return `${held.ctrlKey ? "ctrl+" : ""}${held.shiftKey ? "shift+" : ""}${held.altKey ? "alt+" : ""}${key}`;
}

function refuse(name: string, reason: string): false {
  console.error(`HotkeyManager: addPreset("${name}") failed — ${reason}`);
  return false;
}

registerOvServiceModule("hotkeyManager", () => ({ HotkeyManager }));
