import assert from "node:assert/strict";
import { basename } from "node:path";
import { test } from "node:test";
import { Tray, type TrayShell } from "../../core/service/host/Tray.ts";

test("blinks the icon until stopped, and ends on the logo", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const shown: string[] = [];
  class Icon {
    setImage = (image: string) => void shown.push(image);
    setIgnoreDoubleClickEvents(): void {}
    setPressedImage(): void {}
    setToolTip(): void {}
    on(): void {}
    destroy = () => void shown.push("destroyed");
  }
  const nativeImage = { createFromPath: (path: string) => basename(path, ".png"), createEmpty: () => "empty" };
  const tray = new Tray({ Tray: Icon, nativeImage } as unknown as TrayShell, () => {}, "linux");
  const after = (ms: number): string[] => {
    for (let passed = 0; passed < ms; passed += 100) t.mock.timers.tick(100);
    return shown.splice(0);
  };

  tray.clearBlink();
  tray.blinkPost();
  tray.blinkPost();
  assert.deepEqual(after(3000), ["empty32", "post32", "empty32", "post32", "empty32", "small_logo", "empty32"]);
  assert.deepEqual(after(700), ["post32"]);
  tray.clearBlink();
  assert.ok(tray.isBlinking());
  assert.deepEqual(after(300), ["small_logo"]);
  assert.ok(!tray.isBlinking());
  assert.deepEqual(after(5000), []);

  tray.blinkPost();
  tray.hide();
  assert.deepEqual(after(5000), ["empty32", "destroyed"]);
});
