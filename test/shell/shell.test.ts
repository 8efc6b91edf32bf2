import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { type Client, startClient } from "../e2e/fixtures/client.ts";

declare global {
  // What the test's page has.
  var host: {
    invoke(question: string, ...values: unknown[]): Promise<unknown>;
    send(channel: string, ...values: unknown[]): void;
    pathOf(file: unknown): Promise<string>;
  };
  var news: unknown[][];
}

const pathTo = (name: string): string => fileURLToPath(new URL(`page/${name}`, import.meta.url));
const start = (): Promise<Client> =>
  startClient({ program: "test/shell/host.ts", args: [pathTo("index.html"), pathTo("preload.js")] });

const told = ({ page }: Client, ...parts: unknown[]) =>
  page.waitForFunction((parts) => news.some((one) => JSON.stringify(one) === parts), JSON.stringify(parts));

test("messages between page and host keep what JSON would lose, and failures their reason", async () => {
  await using client = await start();
  const kinds = await client.page.evaluate(async () => {
    const sent = {
      none: undefined,
      day: new Date(5),
      bytes: new Uint8Array([0, 255]),
      $: ["date", 1],
      not: Number.NaN,
    };
    const [first, got] = (await host.invoke("echo", 1, sent)) as [number, typeof sent];
    const failure = await host.invoke("fail").catch(({ message }) => message);
    return [first, "none" in got, got.day.getTime(), [...got.bytes], got.$, Number.isNaN(got.not), failure];
  });
  assert.deepEqual(kinds, [1, true, 5, [0, 255], ["date", 1], true, "No such thing"]);
});

test("long messages come whole, and before those behind them", async () => {
  await using client = await start();
  const arrived = await client.page.evaluate(async () => {
    const long = `<"😀${"+😀".repeat(200_000)}`;
    const bytes = Uint8Array.from({ length: 300_000 }, (_, place) => place);
    const order: unknown[] = [];
    const answers = [bytes, "between", long, "last"].map(async (value) => {
      const [back] = (await host.invoke("echo", value)) as [unknown];
      order.push(back);
    });
    await Promise.all(answers);
    const [first, second, third, last] = order;
    return [`${first}` === `${bytes}`, second, third === long, last];
  });
  assert.deepEqual(arrived, [true, "between", true, "last"]);
});

test("a page that is loaded anew takes no answer to the one before for its own", async () => {
  await using client = await start();
  await client.page.evaluate(() => void host.invoke("late echo", "old"));
  await client.page.reload();
  const answer = await client.page.evaluate(() => {
    const asked = host.invoke("late echo", "new");
    host.send("go on");
    return asked;
  });
  assert.deepEqual(answer, ["new"]);
});

test("the host decides whether the window closes and where its links lead", async () => {
  await using client = await start();
  const { page } = client;
  const address = page.url();
  await page.locator("#away").click();
  await told(client, "navigate", "http://127.0.0.1/away");
  await page.locator("#new").click();
  await page.evaluate(() => void window.open("http://127.0.0.1/script"));
  await told(client, "open", "http://127.0.0.1/new");
  await told(client, "open", "http://127.0.0.1/script");
  await page.reload();
  assert.equal(page.url(), address);

  await page.evaluate(() => host.send("refuse closing", true));
  await client.closeWindow();
  await told(client, "hidden", false);
  await page.evaluate(() => host.send("refuse closing", false));
  await client.closeWindow();
  assert.equal(await client.exited, 0);
});

test("a page of the server within the page has its links opened, and none of the browser's own keys and menus", async () => {
  await using client = await start();
  const server = createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<a href="/rules" target="_blank">Rules</a> <a href="http://example.org/">Supplier</a> <a href="/next">Next</a>
      <script>
        setTimeout(open, 100, "/advert");
        onclick = ({ target }) => target.target && open("/advert");
        onbeforeunload = () => "Not saved";
      </script>`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await client.page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement("iframe"), { src }));
  }, address);
  const link = client.page.frameLocator("iframe").getByText("Rules");
  await client.page.waitForTimeout(200);
  await link.click();
  await told(client, "open", `${address}rules`);
  await client.page.frameLocator("iframe").getByText("Supplier").click();
  await told(client, "open", "http://example.org/");
  // The window has no part in what the page asks.
  const asked = client.page.waitForEvent("dialog");
  const leaving = client.page.frameLocator("iframe").getByText("Next").click();
  await (await asked).dismiss();
  await leaving;
  // Nobody has asked for that one: the click was for the rules.
  assert.doesNotMatch(await client.page.evaluate(() => JSON.stringify(news)), /advert/);
  const isLeftToBrowser = await link.evaluate((link) => {
    const options = { bubbles: true, cancelable: true };
    const key = new KeyboardEvent("keydown", { code: "F5", ...options });
    const menus = [document.body, link].map((place) => place.dispatchEvent(new MouseEvent("contextmenu", options)));
    return [link.dispatchEvent(key), ...menus];
  });
  assert.deepEqual(isLeftToBrowser, [false, false, true]);
  // The page's workers are none of its business.
  await client.page.evaluate(async () => {
    const worker = new Worker(URL.createObjectURL(new Blob(["postMessage(1)"])));
    await new Promise((resolve) => worker.addEventListener("message", resolve));
  });
  server.closeAllConnections();
  server.close();
});

test("a program whose browser dies ends too, even when it would refuse to close its window", async () => {
  await using client = await start();
  await client.page.evaluate(() => host.send("refuse closing", true));
  process.kill(client.pids.browser ?? 0, "SIGKILL");
  assert.equal(await client.exited, 0);
});

test("the host sees what the page fetches, and can stop or redirect it", async () => {
  await using client = await start();
  const server = createServer(({ url }, response) => {
    response.setHeader("Access-Control-Allow-Origin", "*");
    if (url === "/harmful") response.setHeader("X-Harmful", "1");
    response.end(url);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const got = await client.page.evaluate((base) => {
    const load = async (path: string) => (await fetch(base + path)).text();
    return Promise.all(["/plain", "/old", "/forbidden", "/harmful"].map((path) => load(path).catch(() => "stopped")));
  }, base);
  server.closeAllConnections();
  server.close();
  assert.deepEqual(got, ["/plain", "/new", "stopped", "stopped"]);
});

test("menus and questions open in the page, and a chosen file tells its path", async () => {
  await using client = await start();
  const { page } = client;
  // Whoever was writing goes on where he was.
  const field = page.locator("#text");
  await field.click();
  await page.keyboard.type("one two");
  const answer = page.evaluate(() => host.invoke("ask"));
  await page.getByRole("button", { name: "Stay" }).click();
  assert.equal(await answer, 1);
  await page.keyboard.type(" three");
  assert.equal(await field.inputValue(), "one two three");
  // Also after a look into a menu, whose first entry a blank would press.
  await field.click({ button: "right" });
  await page.getByRole("button", { name: "Tell" }).waitFor();
  await page.keyboard.type(" four");
  assert.match(await field.inputValue(), / four/);

  await page.locator("#away").click({ button: "right" });
  await page.getByRole("button", { name: "Copy link" }).click();
  assert.deepEqual((await client.called("clipboard.writeText")).args, ["http://127.0.0.1/away"]);
  await page.locator("#file").click({ button: "right", force: true });
  assert.equal(await page.getByRole("button", { name: "Copy link" }).isDisabled(), true);
  // As a page does that has a use for Esc itself.
  await page.evaluate(() => document.addEventListener("keydown", (event) => event.preventDefault(), { once: true }));
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Copy link" }).waitFor({ state: "detached" });

  await client.chooseFiles("#file", pathTo("preload.js"));
  const path = await page.locator("#file").evaluate((field: HTMLInputElement) => host.pathOf(field.files?.[0]));
  assert.equal(path, pathTo("preload.js"));
});

test("a typed place to save at is found as people mean it, and nothing is replaced unasked", async () => {
  await using client = await start();
  const { page, home } = client;
  mkdirSync(join(home, "Letters"));
  writeFileSync(join(home, "mine.txt"), "");
  await page.evaluate(() => {
    const opener = document.body.appendChild(document.createElement("button"));
    opener.addEventListener("click", () => news.push(["pressed again"]));
    opener.focus();
  });
  for (const [offered, typed, expected] of [
    ["new.txt", undefined, "new.txt"],
    [join(home, "Letters/new.txt"), "other.txt", "Letters/other.txt"],
    [join(home, "Letters/new.txt"), "~/other.txt", "other.txt"],
    ["new.txt", "Letters", "Letters/new.txt"],
    ["new.txt", "'~/my letter.txt'", "my letter.txt"],
    ["new.txt", `file://${home}/my%20letter.txt`, "my letter.txt"],
    ["new.txt", "mine.txt", "mine.txt"],
    [join(home, "Letters/new.txt"), "Better", "Letters/Better.txt"],
  ] as const) {
    const answer = page.evaluate((offered) => host.invoke("save", offered), offered);
    const field = page.locator("orvane-box input");
    await field.waitFor();
    // Whoever types at once gives it another name.
    if (typed === "Better") await page.keyboard.type(typed);
    else if (typed) await field.fill(typed);
    // The second half of a double click may meet the box.
    await page.locator("orvane-box h2").click();
    await page.keyboard.press("Enter");
    if (typed === "mine.txt") {
      await page.getByRole("button", { name: "Cancel" }).and(page.locator(":focus")).click();
      await field.press("Enter");
      await page.getByRole("button", { name: "Replace" }).click();
    }
    assert.equal(await answer, join(home, expected));
  }
  assert.ok(!(await page.evaluate(() => news.some(([what]) => what === "pressed again"))));
});

test("the browser's own keys do nothing, and the page hears them", async () => {
  await using client = await start();
  const { page } = client;
  await page.evaluate(() => {
    document.addEventListener("keydown", ({ code, defaultPrevented }) => news.push([code, defaultPrevented]));
  });
  const silent = [
    "F1",
    "F3",
    "F7",
    "F12",
    "Control+KeyN",
    "Control+KeyP",
    "Control+KeyG",
    "Control+KeyT",
    "Control+KeyH",
    "Alt+ArrowLeft",
  ];
  for (const key of [...silent, "KeyN", "Control+Alt+KeyN", "Control+KeyC"]) await page.keyboard.press(key);
  // To copy on a Dvorak keyboard.
  const copy = { key: "c", code: "KeyI", ctrlKey: true, bubbles: true, cancelable: true };
  await page.evaluate((copy) => document.body.dispatchEvent(new KeyboardEvent("keydown", copy)), copy);
  const heard = await page.evaluate(() => news.filter(([code]) => !/Control|Alt/.test(`${code}`)));
  const expected = [...silent.map((key) => [key.replace(/^\w+\+/, ""), true]), ["KeyN", false], ["KeyN", false]];
  assert.deepEqual(heard, [...expected, ["KeyC", false], ["KeyI", false]]);
});
