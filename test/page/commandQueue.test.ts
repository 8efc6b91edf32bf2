import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import { CommandQueue } from "../../core/client/source/service/ovCmdParser/commandQueue.ts";

/** A browser whose clock, tasks and frames move only when the test says so. */
let now: number;
let tasks: (() => void)[];
let frames: (() => void)[];
Object.assign(globalThis, {
  document: { hidden: false },
  scheduler: { postTask: (run: () => void) => void tasks.push(run) },
  requestAnimationFrame: (run: () => void) => frames.push(run),
  cancelAnimationFrame: () => {
    frames = [];
  },
});
mock.method(performance, "now", () => now);
mock.timers.enable({ apis: ["setTimeout"] });
const runTasks = () => {
  for (let task = tasks.shift(); task; task = tasks.shift()) task();
};

/** Queues commands that take 4 ms each. */
function flood(handled: number[], count = 9): CommandQueue {
  const queue = new CommandQueue();
  for (let i = 1; i <= count; i++) {
    queue.add("", () => {
      now += 4;
      handled.push(i);
      if (i === 2) throw new Error("broken");
    });
  }
  return queue;
}

beforeEach(() => {
  now = 0;
  tasks = [];
  frames = [];
  mock.method(console, "error", () => {});
});

test("handles commands for 10 ms per frame, or as long as the last frame took", () => {
  const handled: number[] = [];
  flood(handled, 16);
  for (const [frameMs, expected] of [
    [0, 3],
    [30, 6],
    [0, 14],
    [0, 16],
  ] as const) {
    runTasks();
    assert.equal(handled.length, expected);
    now += frameMs;
    frames.shift()?.();
  }
  assert.deepEqual(
    handled,
    Array.from({ length: 16 }, (_, i) => i + 1),
  );
});

test("goes on in a window that draws no frames", () => {
  const handled: number[] = [];
  flood(handled);
  for (let i = 0; i < 3; i++) {
    runTasks();
    mock.timers.tick(60);
  }
  assert.equal(handled.length, 9);
});

test("drops waiting commands and takes new ones", () => {
  const handled: number[] = [];
  const queue = flood(handled);
  queue.clear();
  queue.add("", () => void handled.push(10));
  runTasks();
  assert.deepEqual(handled, [1, 2, 3]);
  frames.shift()?.();
  runTasks();
  assert.deepEqual(handled, [1, 2, 3, 10]);
});
