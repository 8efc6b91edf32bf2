import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { ChatMessageRecord } from "../../core/client/modules/ovtools/ovRenderer/messageRecord.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { Timeline } from "../../core/client/source/service/ovDialogsList/timeline.ts";
import { session } from "../../core/client/source/service/session.ts";

mock.timers.enable({ apis: ["setTimeout"] });
session.change("open", "1");

const message = (Idx: number) => ({ Idx, Msg: "", MsgType: 1, dt: "" }) as ChatMessageRecord;
const page = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => message(from + index));

let frame: number[];
let asked: string[];
let pageLength = 0;
let timeline: Timeline;

/** Opens a dialog that has the messages 51 to 100. */
function open(held = true): void {
  frame = [];
  asked = [];
  const draw = ({ Idx }: ChatMessageRecord, atFoot: boolean) => {
    if (atFoot) frame.push(Idx);
    else frame.unshift(Idx);
    timeline.add(Idx);
  };
  timeline = new Timeline({
    overlaps: true,
    isShown: () => true,
    requestRange: (range) => asked.push(range),
    requestNewest(count) {
      asked.push("newest");
      pageLength = count;
    },
    receive: (message) => draw(message, true),
    place: draw,
    hide: (index) => timeline.add(index),
    remove: (indexes) => {
      frame = frame.filter((index) => !indexes.includes(index));
    },
    answered() {},
  });
  if (!held) return;
  timeline.show(true);
  timeline.take(page(51, 100));
  asked = [];
}
beforeEach(() => open());

const complete = (from: number, to: number) =>
  assert.deepEqual(
    frame,
    page(from, to).map(({ Idx }) => Idx),
  );

test("holds a message behind a gap until the missing ones arrive", () => {
  for (const index of [104, 105, 103]) timeline.receive(message(index));
  complete(51, 100);
  assert.deepEqual(asked, ["101-103"]);
  timeline.take(page(101, 103));
  complete(51, 105);
});

test("requests the rest of a range that the server sends in parts", () => {
  timeline.receive(message(250));
  for (const [from, to] of [
    [101, 180],
    [181, 249],
  ] as const) {
    assert.equal(asked.at(-1), `${from}-249`);
    timeline.take(page(from, to));
  }
  complete(51, 250);
});

test("keeps only the newest messages of a far too long answer", () => {
  open(false);
  timeline.show(true);
  timeline.take(page(1, 50_000));
  complete(49_800, 50_000);
  timeline.loadOlder(true);
  assert.match(asked.at(-1) ?? "", /-49800$/);
});

test("doesn't request skipped indexes one by one", () => {
  timeline.catchUp(110);
  timeline.take([102, 105, 108, 110].map(message));
  timeline.take([]);
  assert.deepEqual(asked, ["101-110", "101-101"]);
  assert.deepEqual(frame.slice(-5), [100, 102, 105, 108, 110]);
});

test("goes on without missing messages, and accepts them late", () => {
  timeline.receive(message(104));
  mock.timers.tick(5000);
  complete(104, 104);
  assert.deepEqual(asked, ["101-103", "newest"]);
  timeline.take(page(101, 103)); // the late answer
  timeline.take(page(55, 104));
  complete(55, 104);
});

test("ignores a page that arrives twice, or after the dialog was cleared", () => {
  timeline.loadOlder(true);
  timeline.take(page(1, 51));
  timeline.take(page(1, 51));
  complete(1, 100);
  timeline.clear(100, 40);
  complete(61, 100);
  timeline.loadOlder(true);
  timeline.clear(100, 0, true);
  timeline.take(page(11, 61));
  timeline.take(page(51, 100));
  assert.deepEqual(frame, []);
  timeline.receive(message(101));
  timeline.loadOlder(true);
  timeline.take(page(51, 101));
  complete(51, 101);
});

test("passes on deletions in the history, because some are for this user only", () => {
  timeline.loadOlder(true);
  timeline.take([...page(1, 49), { ...message(50), MsgType: CMD.msgType.ADM_DELETE_MESSAGE }]);
  complete(1, 100);
});

test("keeps earlier messages in place behind hundreds of reactions", () => {
  for (let index = 101; index <= 400; index++) {
    timeline.receive({ ...message(index), MsgType: CMD.msgType.REACTION });
  }
  timeline.clear(400, 40);
  assert.equal(frame[0], 61);
});

test("begins with the unread messages if the history is turned off", () => {
  open(false);
  timeline.show(false, 3);
  assert.deepEqual(asked, ["newest"]);
  timeline.take(page(58, 60));
  timeline.receive(message(61));
  complete(58, 61);

  open(false);
  timeline.show(false);
  assert.deepEqual(asked, []);
  timeline.loadOlder(true);
  timeline.take(page(11, 60));
  complete(11, 60);
  assert.deepEqual(asked, ["newest"]);
});

test("shows all unread messages even with a small page size", () => {
  ovConst.countHistoryMessagesLoad = 5;
  for (const withHistory of [true, false]) {
    open(false);
    timeline.show(withHistory, 12);
    assert.equal(pageLength, 12);
  }
  ovConst.countHistoryMessagesLoad = 50;
});

test("reaches history behind a deleted range in a few requests", () => {
  // The server has 2001 to 2050, and nothing between 101 and 2000.
  const answer = () => {
    const [from = 0, to = 0] = (asked.at(-1) ?? "").split("-").map(Number);
    timeline.take([...page(from, Math.min(to, 100)), ...page(Math.max(from, 2001), to)]);
  };
  open(false);
  timeline.show(true);
  timeline.take(page(2001, 2050));
  timeline.loadOlder(true);
  for (let steps = 1; frame[0] === 2001; steps++) {
    assert.ok(steps < 10, asked.join());
    answer();
  }
  assert.equal(frame[frame.indexOf(2001) - 1], 100);
  for (let pages = 0; pages < 2; pages++) {
    timeline.loadOlder(true);
    answer();
  }
  assert.deepEqual([frame[0], frame.length], [1, 150]);
  asked = [];
  timeline.loadOlder(true);
  assert.deepEqual(asked, []);
});

test("shows older messages if the newest page was deleted on the server", () => {
  open(false);
  timeline.catchUp(500);
  timeline.show(true);
  timeline.take([]);
  for (let steps = 1; !frame.length; steps++) {
    assert.ok(steps < 10, asked.join());
    const [from = 0] = (asked.at(-1) ?? "").split("-").map(Number);
    timeline.take(page(from, 300));
  }
  assert.equal(frame.at(-1), 300);
});

test("repeats a request that got no response", () => {
  timeline.loadOlder(true);
  timeline.loadOlder(true);
  assert.deepEqual(asked, ["1-51"]);
  mock.timers.tick(15_000);
  timeline.loadOlder(true);
  timeline.take(page(1, 51));
  complete(1, 100);
});

test("has no gap and ends with the newest message, whatever fails", () => {
  let random = 1;
  const below = (limit: number) => {
    random = (random * 48_271) % 2_147_483_647;
    return random % limit;
  };
  for (let round = 0; round < 300; round++) {
    open();
    let newest = 100;
    let arriving: number[] = [];
    const arrive = () => {
      const index = arriving.shift();
      if (index) timeline.receive(message(index));
    };
    const answer = () => {
      const [range] = asked.splice(below(asked.length || 1), 1);
      const [from = 0, to = 0] = range === "newest" ? [newest - 49, newest] : (range ?? "").split("-").map(Number);
      if (range) timeline.take(page(from, Math.min(to, newest)));
    };
    const reconnect = () => {
      [asked, arriving] = [[], []];
      newest += below(250);
      session.change("open", `${session.id}1`);
      timeline.restart();
    };
    const catchUp = () => {
      timeline.catchUp(newest);
      timeline.show(true);
    };
    const say = () => arriving.push(++newest);
    const lose = () => asked.shift();
    const wait = () => mock.timers.tick(5000);
    const clear = () => timeline.clear(newest, 40);
    const events = [say, say, arrive, arrive, answer, answer, lose, wait, clear, reconnect, catchUp];
    for (let step = 0; step < 200; step++) {
      events[below(events.length)]?.();
      if (below(10) === 0) timeline.loadOlder(true);
      complete(frame[0] ?? 1, frame.at(-1) ?? 0);
    }
    catchUp();
    for (let step = 0; step < 400; step++) [arrive, answer, answer, wait][step % 4]?.();
    complete(frame[0] ?? 1, newest);
  }
});
