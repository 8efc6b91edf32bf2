import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { chooseBounds, type SavedBounds } from "../../core/savedBounds.ts";
import { callRunningInstance, listenForStarts } from "../../core/singleInstance.ts";
import { until } from "../until.ts";

test("finds only the running client of the same profile", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-pid-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const pid = `${folder}/pid`;
  assert.ok(!(await callRunningInstance(pid)), "no file");

  // The clients of eleven other users occupy the usual ports.
  const others = Array.from({ length: 11 }, (_, index) => createServer().listen(32_019 + index, "127.0.0.1"));
  await Promise.all(others.map((other) => once(other, "listening")));
  t.after(() => others.map((other) => other.close()));
  let shown = 0;
  const listener = await listenForStarts(pid, "machine.one", () => shown++);
  await until("the file of the running client", () => existsSync(pid));
  const [id, port] = readFileSync(pid, "utf8").split("\r\n");
  assert.equal(id, "machine.one");
  assert.ok(await callRunningInstance(pid));
  assert.equal(shown, 1);

  writeFileSync(pid, `machine.two\r\n${port}`);
  assert.ok(!(await callRunningInstance(pid)), "the client of another profile");
  listener?.close();
  for (const stale of [`machine.one\r\n${port}`, "machine.one\r\n99999999", "machine.one", ""]) {
    writeFileSync(pid, stale);
    assert.ok(!(await callRunningInstance(pid)), JSON.stringify(stale));
  }
  assert.equal(shown, 1);

  // A client that is too busy to answer still counts as running.
  const busy = createServer().listen(0, "127.0.0.1");
  t.after(() => busy.close());
  await once(busy, "listening");
  writeFileSync(pid, `machine.one\r\n${(busy.address() as AddressInfo).port}`);
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const call = callRunningInstance(pid);
  await once(busy, "connection");
  t.mock.timers.tick(5000);
  assert.equal(await call, undefined);
});

test("restores the window's position if a display still covers it", () => {
  const display = { x: 0, y: 0, width: 1920, height: 1080 };
  const cases: [saved: SavedBounds, expected: object][] = [
    [{}, {}],
    [{ size: [800, 500] }, { width: 800, height: 500 }],
    [{ position: [50, 60] }, { x: 50, y: 60 }],
    [
      { position: [50, 60], size: [3000, 500] },
      { x: 50, y: 60, width: 3000, height: 500 },
    ],
    [
      { position: [50, 60], size: [3000, 2000] },
      { x: 50, y: 60 },
    ],
    [{ position: [-50, 60], size: [800, 500] }, {}],
    // Windows has snapped the window to the left half of the display.
    [
      { position: [-7, 0], size: [974, 1047] },
      { x: -7, y: 0, width: 974, height: 1047 },
    ],
    // The display of the saved position is no longer connected.
    [{ position: [1920, 60], size: [800, 500] }, {}],
  ];
  for (const [saved, expected] of cases)
    assert.deepEqual(
      chooseBounds(saved, () => display),
      expected,
      JSON.stringify(saved),
    );
});
