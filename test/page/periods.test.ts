import assert from "node:assert/strict";
import { test } from "node:test";
import { periods } from "../../core/client/source/components/geoposition/periods.ts";

test("follows the calendar in the map's periods", (t) => {
  const { TZ } = process.env;
  process.env.TZ = "Europe/Kyiv";
  t.after(() => {
    process.env.TZ = TZ;
  });
  const show = (label: string, now: string) => {
    const span = periods.find(([key]) => key === label)?.[1](new Date(now)) ?? [];
    return span.map((time) => time.toISOString().slice(5, 23)).join(" ");
  };
  // Daylight saving time began at 01:00 UTC on 29 March 2026.
  assert.equal(show("period.today", "2026-06-10T21:10:00Z"), "06-10T21:00:00.000 06-10T21:10:00.000");
  assert.equal(show("period.yesterday", "2026-03-30T09:00:00Z"), "03-28T22:00:00.000 03-29T20:59:59.999");
  assert.equal(show("period.month", "2026-03-31T09:00:00Z"), "02-28T10:00:00.000 03-31T09:00:00.000");
});
