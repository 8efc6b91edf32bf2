import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { refreshFilesSid } from "../../core/service/host/links.ts";
import { isAllowedRequest, responseVerdict } from "../../core/service/host/netGuard.ts";
import { askBeforeLeaving, guardNavigation, type MenuTarget, menuFor } from "../../core/service/host/windowHooks.ts";
import { OVServer } from "../../core/service/records.ts";

test("allows requests only to the chat server and a few known hosts", () => {
  const cases: [url: string, server: string, embeds: boolean, allowed: boolean][] = [
    ["http://chat.firm/files/a", "", false, false],
    ["http://chat.firm/files/a", "CHAT.firm", false, true],
    ["wss://chat.firm:9000/x", "chat.firm", false, true],
    ["http://[FE80::1]:8080/", "fe80::1", false, true],
    ["http://[fe80::1]:8080/", "FE80:0::1", false, true],
    ["http://сервер.lan:8080/", "Сервер.lan", false, true],
    ["http://chat.firm.evil.org/", "chat.firm", true, false],
    ["https://dl.google.com/edgedl/chrome/dict/en.bdic", "", false, true],
    ["https://dl.google.com/other", "", false, false],
    ["http://dl.google.com/edgedl/chrome/dict/en.bdic", "", false, false],
    ["https://platform.twitter.com/widgets.js", "", false, false],
    ["https://platform.twitter.com/widgets.js", "", true, true],
    ["https://nottwitter.com/", "", true, false],
    ["file:///index.html", "", false, true],
    ["data:image/png;base64,AA", "", false, true],
    ["http://", "", true, false],
  ];
  for (const [url, server, embeds, allowed] of cases) {
    const isAllowed = isAllowedRequest(url, { server, embeds, mapTiles: "" });
    assert.equal(isAllowed, allowed, `${url} with the server "${server}"`);
  }
});

test("loads map tiles only from the configured server", () => {
  const cases: [url: string, mapTiles: string | undefined, allowed: boolean][] = [
    ["https://a.maps.org/1/2/3.png", "", false],
    ["https://a.maps.org/1/2/3.png", undefined, false],
    ["https://a.maps.org/1/2/3.png", "https://{s}.Maps.org/{z}/{x}/{y}.png", true],
    ["http://a.maps.org/1/2/3.png", "https://{s}.maps.org/{z}/{x}/{y}.png", false],
    ["https://maps.org/1/2/3.png", "https://{s}.maps.org/{z}/{x}/{y}.png", false],
    ["https://a.maps.org.evil.org/", "https://{s}.maps.org/{z}/{x}/{y}.png", false],
    ["https://evil.org/?.maps.org/", "https://{s}.maps.org/{z}/{x}/{y}.png", false],
    ["http://maps.lan:8080/1/2/3.png", "http://maps.lan:8080/{z}/{x}/{y}.png", true],
    ["http://maps.lan/1/2/3.png", "http://maps.lan:8080/{z}/{x}/{y}.png", false],
    ["https://evil.org/", "{s}", false],
  ];
  for (const [url, mapTiles, allowed] of cases) {
    assert.equal(isAllowedRequest(url, { server: "", embeds: false, mapTiles }), allowed, `${url} for ${mapTiles}`);
  }
});

test("recognises unsafe responses by their headers", () => {
  const cases: [headers: Record<string, string | string[]>, verdict: string | undefined][] = [
    [{ "Content-Encoding": "gzip, BR" }, "br"],
    [{ "content-type": "Image/SVG+XML; charset=utf-8" }, "svg"],
    [{ "Content-Type": ["text/plain", "multipart/x-mixed-replace; boundary=x"] }, "multipart"],
    [{ "Content-Type": "image/png", "Content-Encoding": "gzip" }, undefined],
  ];
  for (const [headers, verdict] of cases) assert.equal(responseVerdict(headers), verdict, JSON.stringify(headers));
});

test("puts the current login and address into links to server files", (t) => {
  const before = { ...OVServer };
  t.after(() => Object.assign(OVServer, { hosts: undefined, ...before }));
  Object.assign(OVServer, {
    ipNode: "chat.firm",
    hosts: ["10.0.0.1", "chat.firm"],
    PortNode: "8080",
    HTTPS: false,
    SID: "new",
    CID: 5,
  });
  const old = "http://chat.firm:8080/files/a%20b.png?sid=old&uin=1&cid=2&thumb=1";
  const fresh = "http://chat.firm:8080/files/a%20b.png?sid=new&uin=7&cid=5&thumb=1";
  assert.equal(refreshFilesSid(old, "files", 7), fresh);
  assert.equal(refreshFilesSid(old.replace("chat.firm", "10.0.0.1"), "files", 7), fresh);
  assert.equal(refreshFilesSid(old, "files", undefined), undefined);
  for (const other of ["http://chat.firm:8080/forum/?sid=old", "http://chat.firm/files/a", "file:///files/a", ""]) {
    assert.equal(refreshFilesSid(other, "files", undefined), other);
  }
});

test("offers context menu items for what is under the pointer", () => {
  const nothing: MenuTarget = {
    misspelledWord: "",
    dictionarySuggestions: [],
    isEditable: false,
    editFlags: { canCut: true, canCopy: true, canPaste: false } as MenuTarget["editFlags"],
    selectionText: "",
    linkURL: "",
    mediaType: "none",
    srcURL: "",
  };
  const done: string[] = [];
  const note = (what: string) => (text: string) => void done.push(`${what} ${text}`);
  const actions = { correct: note("correct"), learn: note("learn"), copy: note("copy"), saveImage: note("save") };
  const labels = (target: Partial<MenuTarget>): string[] =>
    menuFor({ ...nothing, ...target }, actions).map((item) => {
      (item.click as (() => void) | undefined)?.();
      return item.label ?? item.role ?? item.type ?? "";
    });
  assert.deepEqual(labels({}), []);
  assert.deepEqual(labels({ isEditable: true, misspelledWord: "helo", dictionarySuggestions: ["hello"] }), [
    "hello",
    "separator",
    "Add to dictionary",
    "separator",
    "Cut",
    "Copy",
    "Paste",
  ]);
  const image = { mediaType: "image", srcURL: "DATA:image/png;base64,AA", linkURL: "http://chat.firm/a.png" } as const;
  assert.deepEqual(labels(image), ["Copy link", "separator", "Save image"]);
  assert.deepEqual(done, ["correct hello", "learn helo", "copy http://chat.firm/a.png", "save http://chat.firm/a.png"]);
  labels({ ...image, srcURL: "http://chat.firm/a-200x200.jpg" });
  assert.equal(done.at(-1), "save http://chat.firm/a.png");
  for (const srcURL of ["blob:null/12", "file:///emoji/1f600.png"])
    assert.deepEqual(labels({ mediaType: "image", srcURL }), [], srcURL);
});

test("opens external links of server pages in the browser on a click", async () => {
  const webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler: () => {} });
  const opened: string[] = [];
  guardNavigation({ webContents } as never, (address) => void opened.push(address));
  const cases: [url: string, initiator: number, isClicked: boolean, stays: boolean, opens: boolean][] = [
    ["http://chat.firm:8080/forum/2", 2, true, false, false],
    ["http://supplier.org/", 2, true, true, true],
    ["mailto:ann@chat.firm", 2, true, true, true],
    ["http://supplier.org/", 2, false, true, false],
    ["http://supplier.org/embedded", 1, true, false, false],
    ["about:blank", 2, true, false, false],
  ];
  for (const [url, initiator, isClicked, stays, opens] of cases) {
    const frame = { frameTreeNodeId: 2, url: "http://chat.firm/forum/", executeJavaScript: async () => isClicked };
    let isPrevented = false;
    const preventDefault = () => (isPrevented = true);
    const event = { url, frame, initiator: { frameTreeNodeId: initiator }, isMainFrame: false, preventDefault };
    webContents.emit("will-frame-navigate", event);
    await new Promise(setImmediate);
    assert.deepEqual([isPrevented, opened.splice(0)], [stays, opens ? [url] : []], url);
  }
});

test("confirms leaving unsaved changes, except when the program ends", () => {
  let isFocused = true;
  const window = Object.assign(new EventEmitter(), { webContents: new EventEmitter(), isFocused: () => isFocused });
  const answers = [1, 0];
  const dialog = { showMessageBoxSync: () => answers.shift() };
  askBeforeLeaving({ dialog } as never, window as never);
  const leaves = (): boolean => {
    let isAllowed = false;
    window.webContents.emit("will-prevent-unload", { preventDefault: () => (isAllowed = true) });
    return isAllowed;
  };
  window.emit("close", { defaultPrevented: true });
  assert.deepEqual([leaves(), leaves()], [false, true]);
  isFocused = false;
  assert.ok(!leaves());
  window.emit("close", { defaultPrevented: false });
  assert.ok(leaves());
});
