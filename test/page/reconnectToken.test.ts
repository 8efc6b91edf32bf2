import assert from "node:assert/strict";
import { test } from "node:test";
import type { RootScope } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

const kept = new Map<string, string>();
Object.defineProperty(globalThis, "localStorage", {
  value: {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  },
});

type Answer = (token: { Where: string; Token: string }) => void;
const waiting: Answer[] = [];
const scope = {
  SendCMDToServer: (request: unknown[]) => void waiting.push(request.at(-1) as Answer),
} as unknown as RootScope;
const answer = (Token: string) => waiting.pop()?.({ Where: "forum", Token });

test("requests a token once, for one user, server and period", async (t) => {
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now: Date.UTC(2026, 0, 30) });
  const { ensure, load, peek } = ovService.reconnectToken;
  Object.assign(ovConst.UserInfo, { UIN: 7, ServID: 3 });
  const asked = ensure(scope, "forum", 5);
  answer("abc");
  assert.equal(await asked, "abc");
  assert.equal(await ensure(scope, "forum", 5), "abc");
  assert.equal(waiting.length, 0);
  assert.deepEqual([load("forum", "7", "3"), load("forum", 8), load("forum", 7, 4)], ["abc", "", ""]);
  t.mock.timers.tick(5 * ovConst.oneDay);
  assert.equal(peek("forum"), undefined);
  // This computer's clock is two hours behind the server's.
  ovConst.serverClock.offsetMs = -7_200_000;
  assert.equal(ovService.tokenExpireUTC(1), "05.02.2026.02.00.00");
  ovConst.serverClock.offsetMs = 0;
});

test("drops a token whose user has logged out meanwhile", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { drop, ensure, load } = ovService.reconnectToken;
  const dropped = ensure(scope, "forum", 5);
  drop("forum");
  assert.equal(await dropped, "");
  answer("late");

  const other = ensure(scope, "forum", 5);
  ovConst.UserInfo.UIN = 8;
  answer("of 7");
  t.mock.timers.tick(10_000);
  assert.equal(await other, "");
  assert.equal(load("forum"), "");
});
