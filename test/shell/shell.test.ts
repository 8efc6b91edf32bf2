import assert from "node:assert/strict";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath, pathToFileURL } from "node:url";
import { type Client, startClient } from "../e2e/fixtures/client.ts";
import { until } from "../until.ts";

declare global {
  // Globals of the test page.
  var host: {
    invoke(question: string, ...values: unknown[]): Promise<unknown>;
    send(channel: string, ...values: unknown[]): void;
    pathOf(file: unknown): Promise<string>;
  };
  var events: unknown[][];
}

const pathTo = (name: string): string => fileURLToPath(new URL(`page/${name}`, import.meta.url));
const start = (): Promise<Client> =>
  startClient({ program: "test/shell/host.ts", args: [pathTo("index.html"), pathTo("preload.js")] });

const waitForEvent = ({ page }: Client, ...parts: unknown[]) =>
  page.waitForFunction((parts) => events.some((event) => JSON.stringify(event) === parts), JSON.stringify(parts));

test("preserves values in messages that JSON would lose", async () => {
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

test("delivers long messages completely and in order", async () => {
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

test("ignores answers to requests that were sent before a reload", async () => {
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

test("lets the host refuse to close the window or follow a link", async () => {
  await using client = await start();
  const { page } = client;
  const address = page.url();
  await page.locator("#away").click();
  await waitForEvent(client, "navigate", "http://127.0.0.1/away");
  await page.locator("#new").click();
  await page.evaluate(() => void window.open("http://127.0.0.1/script"));
  await waitForEvent(client, "open", "http://127.0.0.1/new");
  await waitForEvent(client, "open", "http://127.0.0.1/script");
  await page.reload();
  assert.equal(page.url(), address);

  await page.evaluate(() => host.send("refuse closing", true));
  await client.closeWindow();
  await waitForEvent(client, "hidden", false);
  await page.evaluate(() => host.send("refuse closing", false));
  await client.closeWindow();
  assert.equal(await client.exited, 0);
});

test("limits embedded pages to opening links", async () => {
  await using client = await start();
  const server = createServer((_request, response) => {
    response.setHeader("Content-Type", "text/html");
    response.end(`<a href="/rules" target="_blank">Rules</a> <a href="http://example.org/">Supplier</a> <a href="/next">Next</a>
      <a href="/terms" target="terms">Terms</a> <a href="/start" target="_top">Start</a> <a href="/home" target="_parent">Home</a>
      <a href="/report" target="_parent" download>Report</a> <a href="data:text/csv,1" target="_top" download>Table</a>
      <a href="about:blank" target="part">Part</a> <iframe name="part"></iframe>
      <script>
        setTimeout(open, 100, "/advert");
        onbeforeunload = () => "Not saved";
      </script>`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await client.page.evaluate((src) => {
    document.body.append(Object.assign(document.createElement("iframe"), { src }));
  }, address);
  const link = client.page.frameLocator("iframe").getByText("Rules");
  // This timer ends after that of the advert, which was set before it.
  await link.evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)));
  // The page's handler comes after that of the shell, whose scripts may be late on a busy machine.
  const embedded = client.page.frame({ url: address })!;
  await embedded.waitForFunction(() => !String(window.open).includes("[native code]"));
  await embedded.evaluate(() => {
    window.onclick = ({ target }) => void ((target as HTMLAnchorElement).target === "_blank" && open("/advert"));
  });
  await link.click();
  await waitForEvent(client, "open", `${address}rules`);
  // A frame with a name, a named window, and the page around the embedded one.
  await client.page.frameLocator("iframe").getByText("Part").click();
  await client.page.frameLocator("iframe").getByText("Terms").click();
  await waitForEvent(client, "open", `${address}terms`);
  await client.page.frameLocator("iframe").getByText("Start").dblclick();
  await client.page.frameLocator("iframe").getByText("Home").click();
  await waitForEvent(client, "open", `${address}home`);
  const starts = await client.page.evaluate(() => events.filter(([, url]) => String(url).endsWith("/start")).length);
  assert.equal(starts, 1, "a double click opens one window");
  for (const file of ["Report", "Table"]) {
    const download = client.page.waitForEvent("download");
    await client.page.frameLocator("iframe").getByText(file).click();
    await download;
  }
  await client.page.frameLocator("iframe").getByText("Supplier").click();
  await waitForEvent(client, "open", "http://example.org/");
  // The embedded page's own prompt is left to the browser.
  const asked = client.page.waitForEvent("dialog");
  const leaving = client.page.frameLocator("iframe").getByText("Next").click();
  await (await asked).dismiss();
  await leaving;
  // The click allowed only one new window, and that was the link.
  assert.doesNotMatch(await client.page.evaluate(() => JSON.stringify(events)), /advert|blank/);
  const isLeftToBrowser = await link.evaluate((link) => {
    const options = { bubbles: true, cancelable: true };
    const key = new KeyboardEvent("keydown", { code: "F5", ...options });
    const menus = [document.body, link].map((place) => place.dispatchEvent(new MouseEvent("contextmenu", options)));
    return [link.dispatchEvent(key), ...menus];
  });
  assert.deepEqual(isLeftToBrowser, [false, false, true]);
  // Attaching to frames must not suspend the page's workers.
  await client.page.evaluate(async () => {
    const worker = new Worker(URL.createObjectURL(new Blob(["postMessage(1)"])));
    await new Promise((resolve) => worker.addEventListener("message", resolve));
  });
  server.closeAllConnections();
  server.close();
});

test("runs nothing of a file that is dropped on an embedded page", async (t) => {
  await using client = await start();
  const asked: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url);
    response.setHeader("Content-Type", "text/html");
    response.end("<input style='position: fixed; inset: 0; width: 90%; height: 90%'>");
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => server.close().closeAllConnections());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const report = join(client.home, "report.html");
  writeFileSync(report, `<script>new Image().src = "${address}stolen"</script>`);
  await client.page.evaluate((src) => {
    const frame = Object.assign(document.createElement("iframe"), { src });
    frame.style.cssText = "position: fixed; inset: 0";
    document.body.append(frame);
  }, address);
  await client.page.frameLocator("iframe").locator("input").waitFor();
  const context = client.page.context();
  const devTools = await context.newCDPSession(client.page);
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items: [], files: [report], dragOperationsMask: 1 };
    await devTools.send("Input.dispatchDragEvent", { type, x: 100, y: 50, data });
  }
  // Other ways to a page that the host didn't open.
  const browser = await context.browser()!.newBrowserCDPSession();
  await browser.send("Target.createTarget", { url: pathToFileURL(report).href });
  await waitForEvent(client, "open", pathToFileURL(report).href);
  await until("one page", async () => {
    const { targetInfos } = await browser.send("Target.getTargets");
    return targetInfos.filter(({ type }) => type === "page").length === 1;
  });
  assert.deepEqual(asked, ["/"]);
});

test("ends the program when its browser crashes", async () => {
  await using client = await start();
  await client.page.evaluate(() => host.send("refuse closing", true));
  process.kill(client.pids.browser ?? 0, "SIGKILL");
  assert.equal(await client.exited, 0);
});

test("lets the host block and redirect requests", async () => {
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

test("shows menus and dialogs inside the page", async (t) => {
  await using client = await start();
  const { page } = client;
  const field = page.locator("#text");

  await t.test("returns the focus to the field when a dialog closes", async () => {
    await field.click();
    await page.keyboard.type("one two");
    const answer = page.evaluate(() => host.invoke("ask"));
    await page.getByRole("button", { name: "Stay" }).click();
    assert.equal(await answer, 1);
    await page.keyboard.type(" three");
    assert.equal(await field.inputValue(), "one two three");
  });

  await t.test("closes a menu when the user continues typing", async () => {
    await field.click({ button: "right" });
    await page.getByRole("button", { name: "Tell" }).waitFor();
    await page.keyboard.type(" four");
    assert.match(await field.inputValue(), / four/);
  });

  await t.test("runs the chosen entry of a menu", async () => {
    await page.locator("#away").click({ button: "right" });
    await page.getByRole("button", { name: "Copy link" }).click();
    assert.deepEqual((await client.called("clipboard.writeText")).args, ["http://127.0.0.1/away"]);
  });

  await t.test("closes a menu on Esc even if the page uses that key", async () => {
    await page.locator("#file").click({ button: "right", force: true });
    assert.equal(await page.getByRole("button", { name: "Copy link" }).isDisabled(), true);
    await page.evaluate(() => document.addEventListener("keydown", (event) => event.preventDefault(), { once: true }));
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Copy link" }).waitFor({ state: "detached" });
  });
});

test("returns the path of a chosen file", async () => {
  await using client = await start();
  await client.chooseFiles("#file", pathTo("preload.js"));
  const path = await client.page.locator("#file").evaluate((field: HTMLInputElement) => host.pathOf(field.files?.[0]));
  assert.equal(path, pathTo("preload.js"));
});

test("resolves typed paths in the save dialog", async () => {
  await using client = await start();
  const { page, home } = client;
  mkdirSync(join(home, "Letters"));
  writeFileSync(join(home, "mine.txt"), "");
  await page.evaluate(() => {
    const opener = document.body.appendChild(document.createElement("button"));
    opener.addEventListener("click", () => events.push(["pressed again"]));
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
    ["long".repeat(50), undefined, "long".repeat(50)],
    ["new.txt", "~/Letters/\nnew.txt", "Letters/new.txt"],
  ] as const) {
    const answer = page.evaluate((offered) => host.invoke("save", offered), offered);
    const field = page.locator("orvane-box").getByRole("textbox");
    await field.waitFor();
    const isWhole = await field.evaluate(
      (box) => box.scrollWidth <= box.clientWidth && box.scrollHeight <= box.clientHeight,
    );
    // The name without its extension is selected, so typing replaces it.
    if (typed === "Better") await page.keyboard.type(typed);
    else if (typed) await field.fill(typed);
    // Like the second click of a double click that opened the dialog.
    await page.locator("orvane-box h2").click();
    await page.keyboard.press("Enter");
    if (typed === "mine.txt") {
      await page.getByRole("button", { name: "Cancel" }).and(page.locator(":focus")).click();
      await field.press("Enter");
      await page.getByRole("button", { name: "Replace" }).click();
    }
    assert.equal(await answer, join(home, expected));
    assert.ok(isWhole, "the folder was hidden");
  }
  assert.ok(!(await page.evaluate(() => events.some(([what]) => what === "pressed again"))));
});

test("disables browser shortcuts but passes their events to the page", async () => {
  await using client = await start();
  const { page } = client;
  await page.evaluate(() => {
    document.addEventListener("keydown", ({ code, defaultPrevented }) => events.push([code, defaultPrevented]));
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
  // Ctrl+C on a Dvorak keyboard, where the key's position is that of I.
  const copy = { key: "c", code: "KeyI", ctrlKey: true, bubbles: true, cancelable: true };
  await page.evaluate((copy) => document.body.dispatchEvent(new KeyboardEvent("keydown", copy)), copy);
  const received = await page.evaluate(() => events.filter(([code]) => !/Control|Alt/.test(`${code}`)));
  const expected = [...silent.map((key) => [key.replace(/^\w+\+/, ""), true]), ["KeyN", false], ["KeyN", false]];
  assert.deepEqual(received, [...expected, ["KeyC", false], ["KeyI", false]]);
});
