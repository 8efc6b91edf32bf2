import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "./browserPage.ts";
import type { PluginsPage } from "./pluginsPage.ts";

const page = await openPage("pluginsPage.ts");
// Globals of the page, for the functions that run in it.
declare const window: PluginsPage;

test("gives plugins messages in batches, and shows their notes", async () => {
  const batches = await page.evaluate(async () => {
    const { activate, draw, sent, hear, until } = window;
    activate({}, true);
    draw(...Array.from({ length: 120 }, (_, i) => ({ Idx: i + 1, Msg: `Text ${i + 1}` })));
    type Batch = { dialogId: string; items: { msgIdx: number; text: string; state: string }[] };
    const told = () => sent.filter(({ type }) => type === "message.rendered").map(({ payload }) => payload as Batch);
    await until("the last message", () => told().at(-1)?.items.at(-1)?.msgIdx === 120);
    hear({ type: "message.stream", payload: { id: "test", enabled: false } });
    return told();
  });
  assert.deepEqual(
    batches.map(({ dialogId, items }) => [dialogId, items.length]),
    [50, 50, 20].map((size) => ["UID-7", size]),
  );
  assert.deepEqual(batches[0]?.items[0], {
    ...{ msgIdx: 1, msgType: 1, uin: 2, own: false, text: "Text 1" },
    ...{ state: "new", history: false },
  });

  const seen = await page.evaluate(async () => {
    const { call, render, types, draw } = window;
    const { element } = render.framesList.get("UID-7");
    const note = (msgIdx: number, note: object | null) => call("message.annotate", { dialogId: "UID-7", msgIdx, note });
    const frame = () => new Promise(requestAnimationFrame);
    const topOf = (index: number) => document.querySelector(`#hsMsg-${index}`)?.getBoundingClientRect().top;
    element.scrollTop = element.scrollHeight / 2;
    await frame();
    await frame();
    const before = topOf(80);
    await note(3, { label: "<b>", text: "far above\nin two lines" });
    await frame();
    await frame();
    const moved = Number(topOf(80)) - Number(before);
    await note(3, { text: "other" });
    draw({ Idx: 200, Msg: "code", MsgType: types.SOURCE_CODE });
    const shown = document.querySelector<HTMLElement>("#hsMsg-3 .ov-plugin-msg-note")?.textContent;
    const answers = [
      await call("message.get", { dialogId: "UID-7", msgIdx: 3 }),
      await call("message.get", { dialogId: "UID-7", msgIdx: 200 }),
      await call("message.get", { dialogId: "UIN-5", msgIdx: 1 }),
      await call("message.replay", { dialogId: "UID-7" }),
      await call("message.clearNotes", {}),
      await call("message.clearNotes", {}),
      await call("storage.get", {}),
    ];
    return { moved, shown, answers };
  });
  assert.ok(Math.abs(seen.moved) < 1, `what is read moved by ${seen.moved}`);
  assert.equal(seen.shown, "other");
  assert.deepEqual(seen.answers, [
    { msgIdx: 3, msgType: 1, uin: 2, own: false, text: "Text 3", annotated: true },
    "unsupported message type",
    "message not in DOM",
    "not subscribed",
    { count: 1 },
    { count: 0 },
    "unsupported renderer Host API: storage.get",
  ]);
});

test("updates a plugin's buttons and entries, and removes them with it", async () => {
  const steps = await page.evaluate(async () => {
    const { activate, draw, types, menuOf, toolbarActions, call, sent, hear } = window;
    draw({ Idx: 300, Msg: "text" }, { Idx: 301, Msg: "code", MsgType: types.SOURCE_CODE });
    const item = (id: string, target?: string) => ({ id, action: id, target });
    const warned = new Set<string>();
    console.warn = (text: string) => warned.add(text);
    activate({
      contributions: {
        toolbarButtons: [{ id: "go", action: "start", label: "Go", hint: "Goes" }],
        contextMenu: [item("any"), item("texts", "message:text"), item("codes", "message:code"), item("odd", "odd")],
      },
    });
    const [button] = toolbarActions.items;
    const state = () => [
      button?.label(undefined),
      button?.isDisabled?.(undefined),
      toolbarActions.offered(undefined).length,
    ];
    const set = (state: object, id = "go") => call("contribution.setState", { id, state });
    const seen: unknown[] = [menuOf(300), menuOf(301), state()];
    button?.run?.(undefined);
    const click = sent.find(({ type }) => type === "contribution");
    seen.push(click?.payload, state());
    await set({ spinner: false });
    seen.push(state());
    await set({ loading: false, enabled: false, label: "Went" });
    seen.push(state());
    await set({ visible: false });
    seen.push(state(), await set({}, "unknown"));
    hear({ type: "deactivate", payload: { id: "test" } });
    seen.push(menuOf(300), toolbarActions.items.length, ...warned);
    return seen;
  });
  assert.deepEqual(steps, [
    ["any", "texts"],
    ["any", "codes"],
    ["Goes", false, 1],
    { action: "start", context: { dialogId: "UID-7", composerAvailable: false } },
    ["Goes", true, 1],
    ["Goes", true, 1],
    ["Went", false, 1],
    ["Went", false, 0],
    "unknown contribution: unknown",
    [],
    0,
    "[plugin:test] toolbarButtons has hints alone: its label is one",
    '[plugin:test] There is no target "odd"',
  ]);
});

test("loads a plugin's screen from its files, and can always close it", async () => {
  const manifest = {
    entry: {
      settings: "screens/main.js",
      panels: {
        endless: "endless.js",
        text: "text.js",
        bad: "bad.js",
        out: "../out.js",
        wide: { file: "wide.js", width: 4000 },
      },
    },
  };
  await page.evaluate((manifest) => {
    Object.assign(window.files, {
      "screens/main.js": `const { word } = require("../lib/words");
        exports.mount = (node, { slot, bus }) => {
          node.textContent = word;
          bus.on("news", (text) => { node.textContent = text; });
          slot.setFooter({ status: "ready", actions: [{ label: "Close", onClick: slot.close }] });
        };
        exports.unmount = () => { throw new Error("left open"); };`,
      "endless.js": "exports.mount = () => {}; exports.unmount = () => new Promise(() => {});",
      "lib/words.js": `exports.word = require("./words.json")[0]; require("../screens/main.js");`,
      "lib/words.json": `["first"]`,
      "text.js": `exports.mount = async () => { throw "no network"; };`,
      "bad.js": "exports.mont = 1",
      "wide.js": `const { x } = require("lit"); exports.mount = () => {}`,
    });
    window.activate(manifest);
  }, manifest);
  const open = (name: string) => page.evaluate((name) => window.call("panel.open", { name }), name);
  const screen = page.locator("#pluginSlot-test-settings");

  assert.equal(await open("settings"), undefined);
  await screen.getByText("first").waitFor();
  await screen.getByText("ready").waitFor();
  await page.evaluate(() => window.hear({ type: "news", pluginId: "test", dst: "ui", payload: "second" }));
  await screen.getByText("second").waitFor();
  await page.keyboard.press("Escape");
  await screen.waitFor({ state: "detached" });
  const report = await page.evaluate(() => window.sent.find(({ type }) => type === "manager.reportHealth")?.payload);
  assert.deepEqual(report, { id: "test", state: "error", reason: "left open" });
  await open("endless");
  await page.keyboard.press("Escape");
  await page.locator("#pluginSlot-test-endless").waitFor({ state: "detached" });

  assert.deepEqual(await Promise.all(["text", "bad", "out", "wide", "none"].map(open)), [
    "no network",
    "UI entry must export mount()",
    "UI entry escapes plugin directory",
    'wide.js: a screen can require files of its plugin only, not "lit"',
    "slot entry is not declared",
  ]);
  // An update replaces the plugin's files.
  await page.evaluate((manifest) => {
    window.files["lib/words.json"] = `["updated"]`;
    window.activate(manifest);
    document.body.appendChild(document.createElement("iframe")).focus();
  }, manifest);
  await open("settings");
  await screen.getByText("updated").waitFor();
  // The user may be typing in a page of the server.
  const focused = await page.evaluate(() => {
    const { activeElement } = document;
    activeElement?.remove();
    return activeElement?.localName;
  });
  assert.equal(focused, "iframe");
});

test("limits a plugin's notifications, except for those after a click", async () => {
  const answers = await page.evaluate(() =>
    Promise.all(Array.from({ length: 30 }, () => window.call("notify", { text: "Look!" }))),
  );
  assert.ok(answers.filter((answer) => answer === "the user is disturbed too often").length >= 20);
  const answer = await page.evaluate(() => {
    window.activate({ contributions: { toolbarButtons: [{ id: "go", action: "go" }] } });
    window.toolbarActions.items[0]?.run?.(undefined);
    return window.call("notify", { text: "Here!" });
  });
  assert.equal(answer, undefined);
});
