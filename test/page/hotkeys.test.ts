import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { type HotkeyBinding, HotkeyManager } from "../../core/client/modules/ovtools/ovService/hotkeyManager.ts";

const enter = 13;
const esc = 27;
let keys: HotkeyManager;
let page: EventTarget;
let field: EventTarget;
let ran: string[];

beforeEach(() => {
  keys = new HotkeyManager();
  page = new EventTarget();
  field = new EventTarget();
  ran = [];
});

/** Presses a key in the field inside the page. Returns whether the browser's default action was prevented. */
function press(key: number, held = {}): boolean {
  const event = Object.assign(new Event("keydown", { cancelable: true }), { keyCode: key, ...held });
  field.dispatchEvent(event);
  page.dispatchEvent(event);
  return event.defaultPrevented;
}

const bind = (name: string, key = esc, more: Partial<HotkeyBinding> = {}): HotkeyBinding[] => [
  { key, func: () => void ran.push(name), ...more },
];

test("lets the inner node handle a key first, if it has a handler for it", () => {
  keys.addPreset("page", bind("page", enter), page);
  keys.addPreset("field", bind("field", enter, { func: () => ran.push("field") }), field);
  assert.equal(press(enter), false, "the result of the handler leaves the key to the browser");
  assert.equal(press(enter, { ctrlKey: true }), false);
  keys.removePreset("field");
  assert.equal(press(enter), true);
  assert.deepEqual(ran, ["field", "page"]);
});

test("blocks earlier bindings of a key, and all of them in a modal preset", () => {
  keys.addPreset("first", bind("first"), page);
  keys.addPreset("second", bind("second", esc, { lockPrev: true }), page);
  press(esc);
  keys.removePreset("second");
  press(esc);
  keys.addPreset("field", bind("field", enter, { skipDefault: true }), field);
  keys.addPreset("dialog", bind("dialog"), page, true);
  assert.equal(press(enter), true, "the silenced field still keeps the key from the browser");
  press(esc);
  keys.clearPresetLevel(1);
  press(esc);
  assert.deepEqual(ran, ["second", "first", "dialog", "first"]);
});

test("activates presets added behind an open window after it has closed", () => {
  keys.addPreset("field", bind("field", enter), field);
  keys.addPreset("window", [], page, true);
  keys.addPreset("view", bind("view"), page);
  press(enter);
  press(esc);
  keys.removePreset("window");
  press(enter);
  press(esc);
  keys.addPreset("next", [], page, true);
  press(enter);
  press(esc);
  assert.deepEqual(ran, ["field", "view"]);
});

test("applies bindings changed in a handler from the next key on", () => {
  const reopen = () => {
    ran.push("old");
    assert.equal(keys.removePreset("panel"), true);
    assert.equal(keys.addPreset("panel", bind("new"), page), true);
    assert.equal(keys.isRegistered("panel"), true);
  };
  keys.addPreset("panel", bind("", esc, { func: reopen }), page);
  press(esc);
  press(esc);
  assert.deepEqual(ran, ["old", "new"]);
  assert.equal(keys.addPreset("panel", bind("again"), page), false);
});

test("runs no handler while disabled, and still blocks bound keys", () => {
  keys.addPreset("page", bind("page"), page);
  keys.enable();
  keys.disable();
  assert.equal(press(esc), true);
  assert.equal(press(enter), false);
  keys.enable();
  press(esc);
  assert.deepEqual(ran, ["page"]);
});
