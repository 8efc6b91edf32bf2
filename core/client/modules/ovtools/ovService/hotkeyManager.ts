/**
 * The window's keys. Views don't listen to keys themselves: they register named presets, each a list of bindings on one
 * node. An inner node's handler hides the key from the outer ones; a modal preset silences all that stood before it; a
 * binding with `lockPrev` does so for its own combination. What a handler adds or removes takes effect when the key has
 * been handled, so that no key reaches what it has opened.
 */
import { RandomHash } from "./base/data.ts";
import { registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    HotkeyManager: typeof HotkeyManager;
    /** The window's one manager. */
    _hotkeys?: HotkeyManager;
  }
}

export interface HotkeyBinding {
  /** The key's code, see `keyCodes` of `ovConst`. */
  key: number;
  ctrlKey?: boolean;
  shiftKey?: boolean;
  altKey?: boolean;
  /** A result that counts as true lets the browser do what it does with the key. */
  func: (event: KeyboardEvent, node: EventTarget) => unknown;
  /** Silences the same combination in all presets that stand already. */
  lockPrev?: boolean;
  /** Keeps the browser from its own action even while a modal preset silences this binding. */
  skipDefault?: boolean;
}

interface Binding extends HotkeyBinding {
  combination: string;
  /** How many later presets silence this binding. */
  locked: number;
}

interface Preset {
  name: string;
  target: EventTarget;
  bindings: Binding[];
  /** The bindings of others that this preset silences. */
  locks: Binding[];
  level: number;
  modal: boolean;
  /** Its removal is asked for and waits for the end of the key. */
  inactive: boolean;
}

type Change =
  | { kind: "add"; name: string; bindings: Binding[]; target: EventTarget; modal: boolean }
  | { kind: "remove"; name: string }
  | { kind: "clearLevel"; level: number };

/** Keys that an inner node has handled. */
const handled = new WeakSet<Event>();

export class HotkeyManager {
  readonly #presets = new Map<string, Preset>();
  readonly #byCombination = new Map<string, { preset: Preset; binding: Binding }[]>();
  readonly #listeners = new Map<EventTarget, { presets: number; listener: (event: Event) => void }>();
  readonly #markers = new WeakMap<EventTarget, string>();
  readonly #waiting: Change[] = [];
  #topLevel = 0;
  #levels = 0;
  #depth = 0;
  #disabled = 0;
  #debug: boolean;

  constructor(debug = false) {
    this.#debug = debug;
  }

  /** False when the preset was refused, which the console tells. `modal` silences every preset below this one. */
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
    this.#silence((preset) => preset.name === name);
    this.#change({ kind: "remove", name });
    return true;
  }

  isRegistered(name: string): boolean {
    const last = this.#waiting.findLast((change) => change.kind !== "clearLevel" && change.name === name);
    return last ? last.kind === "add" : this.#presets.get(name)?.inactive === false;
  }

  /** Removes the presets of this level and above; level 1 is that of the first modal one. */
  clearPresetLevel(level: number): void {
    this.#silence((preset) => preset.level >= level);
    this.#change({ kind: "clearLevel", level });
  }

  /** No handler runs until `enable` was called as often. */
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

  /** Presets that bind the same combination on the same node at the same level: all their handlers run. */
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
      this.#carryOut();
    }
  }

  /** Whether the browser is to be kept from its own action: the last binding that has a say decides. */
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
    this.#waiting.push(change);
    this.#carryOut();
  }

  #carryOut(): void {
    while (this.#depth === 0) {
      const change = this.#waiting.shift();
      if (!change) return;
      if (change.kind === "add") {
        this.#add(change);
      } else {
        const concerns = ({ name, level }: Preset) =>
          change.kind === "remove" ? name === change.name : level >= change.level;
        for (const preset of [...this.#presets.values()].filter(concerns)) this.#remove(preset);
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
    this.#findTopLevel();
    this.#listen(target);
    if (this.#debug) this.#report(preset);
  }

  /** What comes up behind an open window waits until that has closed. */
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
    if (preset.modal) this.#lower(preset.level);
    this.#findTopLevel();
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

  #silence(concerns: (preset: Preset) => boolean): void {
    for (const preset of this.#presets.values()) if (concerns(preset)) preset.inactive = true;
    this.#findTopLevel();
  }

  /** A view that came up behind an open window must not silence the others once that has closed. */
  #lower(level: number): void {
    const presets = [...this.#presets.values()];
    const below = Math.max(0, ...presets.map((preset) => preset.level).filter((other) => other < level));
    for (const preset of presets) if (preset.level === level) preset.level = below;
  }

  #findTopLevel(): void {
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

/** "ctrl+shift+13"; a key without a code has none. */
function combinationOf(key: number, held: Pick<HotkeyBinding, "ctrlKey" | "shiftKey" | "altKey">): string {
  if (!key) return "";
  return `${held.ctrlKey ? "ctrl+" : ""}${held.shiftKey ? "shift+" : ""}${held.altKey ? "alt+" : ""}${key}`;
}

function refuse(name: string, reason: string): false {
  console.error(`HotkeyManager: addPreset("${name}") failed — ${reason}`);
  return false;
}

registerOvServiceModule("hotkeyManager", () => ({ HotkeyManager }));
