import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { shortTime } from "../../core/client/source/ui/times.ts";

const sources = new URL("../../core/client/modules/textsource/", import.meta.url);
const tables = [
  ...readdirSync(new URL("www/", sources)).map((source) => (lang: string) => `www/${source}/${lang}.json`),
  (lang: string) => `errors/client/${lang}.errors.json`,
];
const read = (path: string): Record<string, string> => JSON.parse(readFileSync(new URL(path, sources), "utf8"));

test("has the same texts, placeholders and markup in all three languages", () => {
  const shape = (text: string) => [text.match(/%[sd]|#\{\w+\}/g), text.match(/<\/?[a-z][^>]*>/g), /\s$/.test(text)];
  for (const table of tables) {
    const english = read(table("en"));
    for (const lang of ["ru", "uk"]) {
      const translated = read(table(lang));
      assert.deepEqual(Object.keys(translated), Object.keys(english), table(lang));
      for (const [key, text] of Object.entries(translated)) {
        const forms = (all: string) => all.split("|").map((form) => JSON.stringify(shape(form)));
        assert.deepEqual(new Set(forms(text)), new Set(forms(english[key] as string)), `${table(lang)} ${key}`);
      }
    }
  }
});

test("fills placeholders in order, and leaves missing ones visible", () => {
  ovConst.LMSG_chat = { 30: "Online", 975: "%s folders, %s files", 551: 'User "%s" has kicked the user "%s"' };
  ovConst.LMSG_common = { 1988: "<b>%s</b>" };
  assert.equal(ovService.Lang(551, ["$&", "Bo"]), 'User "$&" has kicked the user "Bo"');
  assert.equal(ovService.Lang(551, "Ann"), 'User "Ann" has kicked the user "%s"');
  assert.equal(ovService.Lang({ id: 1988, items: ["<i>"], from: "common", html: true }), "<b>&lt;i&gt;</b>");
  assert.equal(ovService.Lang(975, [11, 1]), "11 folders, 1 file");
  assert.equal(ovService.Lang(975, [1, 11]), "1 folder, 11 files");
  assert.equal(ovService.Lang(9999 as never), "9999");
  assert.match(ovService.Lang({ id: 1, from: "support" } as never), /support - lang source not found!/);
});

test("takes initials from the first and the last name", () => {
  const names = {
    "John Smith": "JS",
    "Іван Петрович Сидоренко": "ІС",
    "(ivan)": "I",
    "A Smith": "A",
    "--": "-",
    "": "U",
  };
  for (const [name, letters] of Object.entries(names)) assert.equal(ovService.getTwoLettersName(name), letters);
});

test("shortens long file names, and removes direction marks from them", () => {
  assert.equal(ovService.readableFileName("\u202egpj.exe"), "\ufffdgpj.exe");
  assert.ok(ovService.readableFileName(`a${"\u0301".repeat(100_000)}.txt`).length < 100);
  assert.ok(ovService.readableFileName(`a${"👍".repeat(1000)}`).endsWith("👍…"));
});

test("names the right month and weekday after a flight to the east", () => {
  for (const zone of ["America/New_York", "Asia/Tokyo"]) {
    process.env.TZ = zone;
    assert.equal(ovService.formatDate(new Date(2027, 0, 3), "d MMM"), "3 января", zone);
    const time = new Date();
    time.setHours(1, 0, 0, 0);
    time.setDate(time.getDate() - 3);
    const weekday = new Intl.DateTimeFormat(ovConst.Lang, { weekday: "short" }).format(time);
    assert.equal(shortTime(time), weekday, zone);
  }
});
