import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { pictureAddress } from "../../core/client/modules/ovtools/other/pictureData.ts";
import { openPage } from "./browserPage.ts";
import type { Draft, MessagesPage } from "./messagesPage.ts";

const types = CMD.msgType;
const hash = "a94a8fe5ccb19ba61c4c0873d391e987982fbbd3";
const file = { Hash: hash, FileName: "C:\\plans\\office.jpg", Size: 2048, Resolution: "640x400", Desc: "" };
const call = { UINFrom: 2, UINTo: 1, Duration: 75, State: 9, Type: 0 };
const quoted = { UIN: 3, Idx: 4, dtUTC: "14.03.2026.07.00.00" };
const original = { MsgType: types.TEXT, Msg: "Hi", Idx: 5, dtUTC: "", UINTo: 3 };
const forward = { Schema: 1, AuthorUIN: 3, SourcePlace: 2, SourceID: 9, SourceName: "Design", SourceConfType: 1 };
const bundle = { Files: [{ Name: "a.txt" }, { Name: "b.txt" }], Folders: [{}], TotalFiles: 2, TotalFolders: 1 };
const tableCells = [
  { Row: 0, Col: 0, Text: "[font style=b]Both[/font]", ColSpan: 2 },
  { Row: 1, Col: 1, Text: "Right" },
  { Row: 9, Col: 0, Text: "outside" },
];
const task = {
  ProjectID: 3,
  TaskID: 8,
  DisplayName: "Olena",
  TaskName: "Print",
  OldStageName: "Plan",
  StageName: "Done",
};

const heart = readFileSync(new URL("../../core/client/modules/smileys/2764.png", import.meta.url));
const face = readFileSync(new URL("../../demo/pictures/ann.jpg", import.meta.url));

/** Returns the picture with the largest possible height in its header. */
function high(picture: Buffer): Buffer {
  const copy = Buffer.from(picture);
  copy.writeUInt16BE(65_535, picture === heart ? 20 : picture.indexOf("ffc0", 0, "hex") + 5);
  return copy;
}

const film = (picture: Buffer) => ({
  Title: "Film",
  Link: "https://youtu.be/1",
  Thumbnail: picture.toString("base64"),
});

/** Type, body, visible text, and an element that must exist. */
const bodies: [type: unknown, body: string | object, text: string, element?: string][] = [
  [types.TEXT, "One\r\n2 < 3 & www.site.com/a", "One 2 < 3 & www.site.com/a", "a[href='http://www.site.com/a']"],
  [types.TEXT, "\u0002>3\u0003Olena\u0002 look 😀", "@Olena look", "img[alt='😀'][src$='1F600.png']"],
  [types.TEXT, "👍🏽", "", ".ov-big-emoji > img[alt='👍'] + span[hidden]"],
  [types.OLD_SHIT, "headL$OneL$Two", "One Two"],
  [types.MULTILANG, { EN: "Hello", RU: "Привет" }, "Hello"],
  [types.FORMATTED_TEXT, "[p=center][font color=red style=b]Hi[/font] [b]you[/b]", "Hi [b]you[/b]", "p > span"],
  [types.SOURCE_CODE, { Msg: "if (a &lt; 1) {}", Lang: "C" }, "if (a &lt; 1) {}", "pre"],
  [types.TABLE, { Rows: 2, Cols: 2, Cells: tableCells }, "Both Right", "tr:first-child > td:only-child[colspan='2']"],
  [types.IMAGE_NEW, file, "", `.chatImage > img[width='200'][height='125'][hash='${hash}']`],
  [types.IMAGE, `${hash}\r\nold.png\r\n1.2\r\n\r\n100x50`, "", "img[width='100']"],
  [types.FILE_NEW, { ...file, FileName: "/home/plan.pdf" }, "plan.pdf 2 KB", ".fa-file-pdf-o"],
  [types.FILE, `${hash}\r\nC:\\old.txt\r\n1.2\r\n10`, "old.txt 10 B"],
  [types.FILE_NEW, { ...file, FileName: "plan\u202efdp.exe" }, "plan\ufffdfdp.exe 2 KB", ".fa-file-o"],
  [types.FILE_NEW, { ...file, FileName: "\u200b" }, "_ 2 KB", ".openOrDownloadFile"],
  [types.FILE_NEW, { FileName: "no.key" }, `Can't parse message: {"FileName":"no.key"}`],
  [types.AUDIO, { ...file, FileName: "voice.mp3", Duration: 42 }, "00:00 / 00:42 1x", "audio[preload='none']"],
  [types.VIDEO, { ...file, FileName: "tour.mp4" }, "00:00 / 00:00 1x", "video"],
  [types.BUNDLE_FILES, bundle, "1 folder, 2 files 0 B a.txt 0 B b.txt 0 B"],
  [types.ANY_LINK, { Link: "site.com/a", Desc: "Site" }, "Site", "a[href='http://site.com/a']"],
  [
    types.LAN_LINK,
    { Link: "\\\\disk\\plans" },
    "Network link: \\\\disk\\plans",
    "a[href='folder:\\\\\\\\disk\\\\plans']",
  ],
  [types.YOUTUBE_LINK, film(heart), "YOUTUBE: Film", "img"],
  [types.YOUTUBE_LINK, film(high(heart)), "YOUTUBE: Film", ".ov-video-head:last-child"],
  [types.BARCODE, { Format: "QR_CODE", Data: "hi" }, "", "svg.ov-qr"],
  [types.BARCODE, { Format: "EAN_13", Data: "4006381333931" }, "4006381333931", "svg"],
  [types.BARCODE, { Format: "EAN_13", Data: "1" }, "---- Incorrect Barcode Data ----"],
  [
    types.REPLY,
    { Original: { ...quoted, MsgType: 1, Msg: "Why?" }, Reply: { Msg: "Because" } },
    "Olena 07:00 Why? Because",
  ],
  [
    types.REPLY,
    { Original: { ...quoted, MsgType: 44, Msg: JSON.stringify(file) }, Reply: { Msg: "Nice" } },
    "Olena 07:00 Nice",
    "img",
  ],
  [
    types.REPLY,
    { Original: { ...quoted, MsgType: 11, Msg: JSON.stringify({ Msg: "a < b", Lang: "C" }) }, Reply: { Msg: "Yes" } },
    "Olena 07:00 a < b Yes",
  ],
  [
    types.REPLY,
    { Original: { ...quoted, MsgType: 1, Msg: "\u0002>3\u0003Olena\u0002?" }, Reply: { Msg: "Yes" } },
    "Olena 07:00 @Olena? Yes",
  ],
  [types.FORWARD, { ...forward, Original: original }, "Forwarded from Olena → Design Hi", ".fwdBadge[srcid='9']"],
  [
    types.FORWARD,
    { ...forward, Original: { ...original, MsgType: 66, Msg: JSON.stringify(bundle) } },
    "Forwarded from Olena → Design 1 folder, 2 files 0 B a.txt 0 B b.txt 0 B",
  ],
  [types.FORWARD, { ...forward, Schema: 2, Original: original }, "Corrupted forwarded message"],
  [types.MEDIA_CALL, call, "Incoming call from Boris, duration 01:15", ".fa-phone"],
  [types.MEDIA_CALL, { ...call, State: 5, Duration: -1 }, "Incoming call missed"],
  [
    types.MEDIA_CALL,
    { ...call, State: 7, ErrorNum: 98, ErrorDesc: "initFailTime", Duration: 0 },
    "The two computers can't reach each other",
  ],
  [
    types.MEDIA_CALL,
    { ...call, State: 7, ErrorNum: 98, ErrorDesc: "initFailTime", Duration: 3661 },
    "The connection between the two computers failed after 01:01:01",
  ],
  [types.MEDIA_CALL_START, call, "Call attempt: Boris ➜ Ann"],
  [types.MEDIA_CONF_CLOSE, { Type: 1, Duration: 3661 }, "Voice conference ended, duration: 01:01:01"],
  [types.CONF_INVITED, { UINS: "3" }, "Olena was invited to the conference"],
  [types.HISTORY_REMOVED, "", "The conference has been cleared."],
  [types.COMMENT, "a & b <c>", "a & b <c>"],
  [types.KANBAN_NOTIFY, { What: 4, ...task }, "Task was moved by user Olena task: Print From and to: Plan > Done"],
  [
    types.FORUM_NOTIFY,
    { What: 1, DisplayName: "Olena", Topic: "Rules" },
    "Forum. New message from Olena Topic: Rules Move to the forum",
  ],
  [
    types.PRIVATE_REDIRECT,
    { UIN: 9, UINFrom: 8, UINTo: 1, DisplayName: "X", DisplayNameFrom: "Y" },
    "The user X is redirected to you from Y",
  ],
  [
    types.BROADCAST_NOTIFY,
    { ID: 4, TotalCount: 9, ReadCount: 2, UIN: 3 },
    "Broadcast #4 (9/2) received: Olena (UIN: 3)",
  ],
  [types.ACTION, { ActionIdx: 19 }, "Open personal contacts list", "a._openAction"],
  [
    types.ORVANE_GUEST,
    { Link: "https://guest.site.com" },
    "Sent invitation Orvane Guest , link: https://guest.site.com",
  ],
  [types.MARKDOWN, "# Old", "# Old"],
];

const page = await openPage("messagesPage.ts");
// Dates of other years include the year.
await page.clock.setFixedTime("2026-06-01");
// Pictures would be requested from the chat server.
await page.route("http://**", (route) => route.abort());

const draw = (...messages: Draft[]) =>
  page.evaluate((list) => (globalThis as unknown as MessagesPage).draw(...list), messages);
const clear = () =>
  page.evaluate(() => void (globalThis as unknown as MessagesPage).root.$broadcast("clearConfMessages", [7, [], true]));
const written = (body: string | object) => (typeof body === "string" ? body : JSON.stringify(body));

test("shows the content of every type of message", async () => {
  for (const [MsgType, body, text, element] of bodies) {
    await clear();
    const lines = await draw({ Idx: 1, MsgType, Msg: written(body) } as Draft);
    const about = `type ${MsgType}: ${written(body)}`;
    assert.equal(lines.length, 2, about);
    assert.equal(lines[1]?.replace(/^Boris: (?!Olena was)/, ""), text, about);
    if (element) assert.equal(await page.locator(`.messageText ${element}`).count(), 1, `${about} has ${element}`);
  }
});

/** Break out of a text, an attribute in either quotes, a link, and the format of a body. */
const attacks = [
  "<img src=x onerror='broken()'>",
  `"><svg onload="broken()">`,
  "' onmouseover='broken()' x='",
  "javascript:broken()//http://site.com",
  " java\tscript:broken()",
  "\u0002>2' onclick='broken()\u0003</span><script>broken()</script>\u0002",
  { "<b onclick=broken()>": "<b onclick=broken()>" },
  [null],
  null,
];

test("handles hostile content in all fields of a message's body", async () => {
  /** Yields the body once for each of its fields, nested ones included, with the attack in that field. */
  function* spoiled(body: unknown, attack: unknown): Generator<unknown> {
    yield attack;
    if (typeof body !== "object" || body === null) return;
    for (const [key, value] of Object.entries(body)) {
      for (const bad of spoiled(value, attack)) yield Array.isArray(body) ? [bad] : { ...body, [key]: bad };
    }
  }
  const hostile: Draft[] = [];
  for (const [MsgType, body] of bodies) {
    for (const attack of attacks) {
      for (const bad of spoiled(body, attack))
        hostile.push({ Idx: hostile.length + 1, MsgType, Msg: written(bad as object) } as Draft);
    }
  }
  const records = [
    null,
    { Idx: 1 },
    { MsgType: 1, Msg: 5 },
    { Idx: 2, Nick: attacks[0], Msg: "Hi", UIN: attacks[1] },
    { Idx: 3, Msg: "Hi", dt: "1.99999999999999999.2026.9.9.9" },
  ];
  await clear();
  await page.evaluate(() => {
    (globalThis as unknown as { broken: () => void }).broken = () => document.body.setAttribute("broken", "");
  });
  const lines = await draw(...(records as Draft[]), ...hostile, { Idx: 1e6, Msg: "still here" });
  assert.equal(lines.at(-1), "Boris: still here");
  assert.ok(lines.length > hostile.length / 2, `${lines.length} of ${hostile.length} are shown`);
  const found = await page.evaluate(() => {
    const elements = [...document.querySelectorAll("main *")];
    const attributes = elements.flatMap((element) => [...element.attributes]);
    const addresses = attributes.filter(({ name }) => ["href", "src"].includes(name)).map(({ value }) => value);
    return {
      ran: document.body.hasAttribute("broken") || elements.some((element) => element.matches("script, img[src='x']")),
      handlers: attributes.filter(({ name }) => name.startsWith("on")).map(({ value }) => value),
      schemes: [
        ...new Set(addresses.map((address) => URL.parse(address, document.baseURI)?.protocol ?? "none")),
      ].sort(),
    };
  });
  assert.deepEqual(found, {
    ran: false,
    handlers: [],
    schemes: ["data:", "folder:", "http:", "https:", "none"],
  });
});

test("keeps short messages from filling the page", async () => {
  const emoji = "😀".repeat(5000);
  const nested = "[font style=b]".repeat(5000);
  const table = JSON.stringify({ Rows: 1e9, Cols: 500, Cells: [] });
  await clear();
  await draw(
    { Idx: 1, Msg: emoji },
    { Idx: 2, MsgType: types.FORMATTED_TEXT, Msg: `${nested}[font size=99999]x` },
    { Idx: 3, MsgType: types.TABLE, Msg: table },
  );
  const size = await page
    .locator("._innerContainer")
    .evaluate((node) => [node.querySelectorAll("*").length, node.scrollHeight]);
  assert.ok((size[0] as number) < 12_000 && (size[1] as number) < 20_000, `${size}`);
});

test("highlights code without changing its size", async () => {
  await clear();
  await draw({
    Idx: 1,
    MsgType: types.SOURCE_CODE,
    Msg: JSON.stringify({ Msg: "if (a < 1) {\n  return;\n}", Lang: "" }),
  });
  const code = page.locator(".code_snippet");
  const plain = await code.boundingBox();
  await code.locator("[class^='hljs-']").first().waitFor();
  assert.deepEqual(await code.boundingBox(), plain);
});

test("replaces a missing name when it is known", async () => {
  await clear();
  const later = await page.evaluate(async (MsgType) => {
    const { root, draw, outline } = globalThis as unknown as MessagesPage;
    const asked: unknown[] = [];
    const { promise: answered, resolve } = Promise.withResolvers<void>();
    root.$on("getInfoByUserUINs", (_event, [uins, done]) => {
      asked.push(uins);
      setTimeout(() => resolve(done([{ UIN: 8, DisplayName: "<b>Leo" }])));
    });
    const first = draw({ Idx: 1, MsgType, Msg: `{"UINS":"3,8"}` }, { Idx: 2, MsgType, Msg: `{"UINS":"8"}` });
    await answered;
    return { first: first.slice(1), asked, last: outline().slice(1) };
  }, types.CONF_INVITED);
  const invited = (...names: string[]) => names.map((name) => `${name} was invited to the conference`);
  assert.deepEqual(later, {
    first: invited("Olena, noNameUser", "noNameUser"),
    asked: [[8]],
    last: invited("Olena, <b>Leo", "<b>Leo"),
  });
});

const at = (Idx: number, uin: number, time: string, more: object = {}): Draft => {
  const Nick = { 1: "Ann", 2: "Boris" }[uin] as string;
  return { Idx, UIN: uin, Nick, Msg: `m${Idx}`, dt: `${time.replace(":", ".")}.00.000`, ...more };
};

test("groups messages of one author, and begins each day with its date", async () => {
  await clear();
  const day = "14.03.2026.";
  const expected = [
    "-- 14 March",
    "Boris: m1",
    "m2",
    "Boris: m3",
    "Ann: m4",
    "Call from m5",
    "Ann: m6",
    "-- 15 March",
    "Ann: m7",
  ];
  const live = await draw(
    at(1, 2, `${day}09:00`),
    at(2, 2, `${day}09:05`),
    at(3, 2, `${day}09:11`),
    at(4, 1, `${day}09:11`),
    at(5, 1, `${day}09:12`, { MsgType: types.MEDIA_CALL, Msg: JSON.stringify({ ...call, State: 10 }) }),
    at(6, 1, `${day}23:59`),
    at(7, 1, "15.03.2026.00:01"),
  );
  expected[5] = "Incoming call missed";
  assert.deepEqual(live, expected);

  // An older page arrives newest first, in one or several responses, also while the user searches the history.
  await page.evaluate(() => (globalThis as unknown as MessagesPage).root.SetHistoryChannel(7));
  const older = [at(0, 2, `${day}08:58`, { Msg: "m0" }), at(-1, 2, `13.03.2026.10:00`)].map((m) => ({
    ...m,
    History: true,
  }));
  for (const message of older) await draw(message);
  const grown = await page.evaluate(() => {
    const { root, outline } = globalThis as unknown as MessagesPage;
    root.SetConf(7);
    return outline();
  });
  assert.deepEqual(grown, ["-- 13 March", "Boris: m-1", "-- 14 March", "Boris: m0", "m1", ...expected.slice(2)]);

  const regrouped = await page.evaluate(() => {
    const { ovConst, render, outline } = globalThis as unknown as MessagesPage;
    ovConst.ClientSettings.GeneralMessageGlueMinutes = 10;
    const needed = render.needsRegroup("UID-7");
    render.regroupFrame("UID-7");
    const lines = outline().slice(3, 7);
    ovConst.ClientSettings.GeneralMessageGlueMinutes = 5;
    render.regroupFrame("UID-7");
    return { needed, lines, back: outline() };
  });
  assert.deepEqual(regrouped, { needed: true, lines: ["Boris: m0", "m1", "m2", "m3"], back: grown });
});

test("applies changed settings to messages on the page", async () => {
  await clear();
  await draw(
    { Idx: 1, Msg: "look 😀 https://x.com/a/status/1" },
    { Idx: 2, MsgType: types.IMAGE_NEW, Msg: JSON.stringify(file) },
  );
  const cases = [
    ["SysEventsEnableEmotions", 1, "img[alt='😀']"],
    ["EmbedSocialSnippets", 0, ".ov-post"],
    ["SysEventsImagesThumbsSize", 0, ".chatImage > img[width='200']"],
  ] as const;
  for (const [name, value, element] of cases) {
    const found = await page.evaluate(
      ([name, value, element]) => {
        const { ovConst, render } = globalThis as unknown as MessagesPage;
        const { container } = render.framesList.get("UID-7");
        const before = ovConst.ClientSettings[name];
        return [value, before].map((next) => {
          Object.assign(ovConst.ClientSettings, { [name]: next });
          if (render.needsRegroup("UID-7")) render.regroupFrame("UID-7");
          return container.querySelector(element) !== null;
        });
      },
      [name, value, element] as const,
    );
    assert.deepEqual(found, [false, true], name);
  }
});

test("applies edits, deletions and reactions to their message", async () => {
  await clear();
  const day = "14.03.2026.";
  const change = (Idx: number, type: number, body: object, uin = 2) =>
    draw(at(Idx, uin, `${day}09:05`, { MsgType: type, Msg: JSON.stringify(body) }));
  await draw(at(1, 2, `${day}09:00`), at(2, 2, `${day}09:01`), at(3, 2, `${day}09:02`), at(4, 1, "15.03.2026.09:00"));

  await change(5, types.TEXT_MODIFY, { Idx: 2, MsgNew: "new <b>" });
  assert.equal(await page.locator("#conf-7-2 .statusItem .fa-pencil").count(), 1);
  await change(6, types.ADM_DELETE_MESSAGE, { Idx: 1, Type: 0 });
  await change(7, types.ADM_DELETE_MESSAGE, { Idx: 3, Type: 1 }); // only for its author
  assert.deepEqual(await change(8, types.REACTION, {}), [
    "-- 14 March",
    "Boris: new <b>",
    "m3",
    "-- 15 March",
    "Ann: m4",
  ]);

  const Reactions = { Total: ["01f44d-1", "1F44D-2", "2764-5", "../x-1"], Details: { 1: "1F44D-", 3: "1F44D-" } };
  await change(9, types.REACTION, { Idx: 3, Reactions });
  const block = page.locator("#conf-7-3 .emjPlace");
  assert.equal(await block.getAttribute("mine"), "1F44D");
  assert.deepEqual(await block.locator(".emjBlock").allInnerTexts(), ["A\nO", "5"]);

  assert.deepEqual(await change(10, types.ADM_DELETE_MESSAGE, { Idx: 4, Type: 1 }, 1), [
    "-- 14 March",
    "Boris: new <b>",
    "m3",
  ]);
  // The history still has messages that were deleted for this user only, and loads them after their deletion.
  for (const [Idx, History] of [
    [11, true],
    [13, false],
  ] as const) {
    const Msg = JSON.stringify({ Idx, Type: 1 });
    await draw(
      at(Idx + 1, 1, `${day}08:30`, { History, MsgType: types.ADM_DELETE_MESSAGE, Msg }),
      at(Idx, 2, `${day}08:20`, { History: true }),
    );
    assert.equal(await page.locator(`#conf-7-${Idx}`).count(), 0);
  }
});

test("keeps the scroll position when an older page is added", async () => {
  const result = await page.evaluate(() => {
    const { render, root, draw, ovConst } = globalThis as unknown as MessagesPage;
    root.SetPrivate(2);
    let marks = { IDMyMsgGot: 0, IDMyMsgRead: 0 };
    root.$on("getMyMessagesState", () => marks);
    const own = (Idx: number, more = {}) => ({ Idx, UINFrom: 1, UINTo: 2, Msg: `m${Idx}`, ...more });
    draw(...Array.from({ length: 40 }, (_, i) => own(100 + i)));
    const frame = render.framesList.get("UIN-2");
    frame.show();
    frame.element.scrollTop = 0;
    const top = () => document.getElementById("priv-2-105")?.getBoundingClientRect().top;
    const before = top();
    draw(...Array.from({ length: 40 }, (_, i) => own(99 - i, { History: true, noScrollDown: true })));
    const moved = (top() ?? 0) - (before ?? 0);

    const classes = () => [100, 101, 102].map((index) => document.getElementById(`${index}-st-1`)?.classList[0]);
    const steps = [classes()];
    marks = { IDMyMsgGot: 101, IDMyMsgRead: 100 };
    root.$broadcast("mark_private_got_notify", [2, 101]);
    steps.push(classes());
    marks = { IDMyMsgGot: 0, IDMyMsgRead: 0 };
    root.$broadcast("updateMessagesState", [2]);
    steps.push(classes());
    return { moved: Math.abs(moved) < 1, steps, focus: ovConst.isWindowFocused };
  });
  const [sent, got, read] = ["messageSend", "messageGot", "messageRead"];
  assert.deepEqual(result, {
    moved: true,
    focus: true,
    steps: [
      [sent, sent, sent],
      [read, got, sent],
      [read, got, sent],
    ],
  });
});

test("removes the oldest messages of a long dialog unless they are in view", async () => {
  await clear();
  const result = await page.evaluate(() => {
    const { root, render, draw, outline } = globalThis as unknown as MessagesPage;
    const asked: unknown[] = [];
    root.$on("clearConfHistory", (_event, [uid, keep]) => void asked.push([uid, keep]));
    const frame = render.framesList.get("UID-7");
    draw(...Array.from({ length: 401 }, (_, i) => ({ Idx: i + 1, Msg: `m${i + 1}` })));
    frame.element.scrollTop = 0;
    draw({ Idx: 402 });
    const whileReading = asked.length;
    root.$broadcast("addCustomMSG", [{ UID: 7, UIN: 2, Text: "a notice", noNotify: true }]);
    draw({ Idx: 403, Msg: "m403" });
    frame.element.scrollTop = 1e6;
    draw({ Idx: 404, Msg: "m404" });
    render.removeMsgList(
      frame,
      Array.from({ length: 403 }, (_, i) => 403 - i),
    );
    return { whileReading, asked: asked.at(-1), left: outline() };
  });
  assert.deepEqual(result, { whileReading: 0, asked: [7, 200], left: ["-- 14 March", "Boris: m404"] });
});

test("keeps the end in view when a picture of unknown size loads", async () => {
  const grown = await page.evaluate(
    async ([MsgType, Msg]) => {
      const { render, draw } = globalThis as unknown as MessagesPage;
      draw({ Idx: 1, MsgType, Msg } as Draft);
      return new Promise((resolve) => {
        render.scrollDown = resolve;
      });
    },
    [types.YOUTUBE_LINK, JSON.stringify(film(heart))] as const,
  );
  assert.equal(grown, "UID-7");
});

test("shows embedded pictures only if they don't need much memory", () => {
  const notes = Buffer.concat([Buffer.from([0xff, 0xd8, 0xff, 0xe1, face.length >> 8, face.length & 255]), face]);
  const noted = (picture: Buffer) => Buffer.concat([notes.subarray(0, face.length + 4), picture.subarray(2)]);
  const shown = [heart, face, noted(face)];
  const refused = [high(face), noted(high(face)), face.subarray(0, 100), Buffer.from("<svg/>")];
  const address = (picture: Buffer) => pictureAddress(picture.toString("base64")).slice(0, 15);
  assert.deepEqual(shown.map(address), ["data:image/png;", "data:image/jpeg", "data:image/jpeg"]);
  assert.deepEqual(refused.map(address), ["", "", "", ""]);
});

test("draws a long text in parts, and copies all of it", async () => {
  await clear();
  const lines = Array.from({ length: 3000 }, (_, index) => `line ${index}`);
  for (const [Idx, MsgType] of [types.TEXT, types.FORMATTED_TEXT, types.SOURCE_CODE].entries()) {
    await draw({ Idx: Idx + 1, MsgType, Msg: lines.join("\r\n") });
    const copied = () => page.evaluate((index) => (globalThis as unknown as MessagesPage).copied(index), Idx + 1);
    const message = page.locator(`#hsMsg-${Idx + 1} .messageText`);
    assert.equal(await copied(), lines.join("\n"));
    assert.ok(!(await message.innerText()).includes("line 2999"));
    while (await message.locator(".ov-more").count()) await message.locator(".ov-more").dispatchEvent("click");
    assert.ok((await message.innerText()).includes("line 2999"));
    assert.equal(await copied(), lines.join("\n"));
  }
});

test("shows an address decoded, and copies it as written", async () => {
  await clear();
  const address = "https://example.org/%D0%BF%D0%BB%D0%B0%D0%BD%202.pdf?q=%22a%22";
  const link = JSON.stringify({ Link: address, Desc: address });
  const bodies = [
    [types.TEXT, `See ${address} please`],
    [types.ANY_LINK, link],
  ] as const;
  for (const [index, [MsgType, Msg]] of bodies.entries()) {
    const shown = (await draw({ Idx: index + 1, MsgType, Msg })).at(-1) ?? "";
    assert.ok(shown.includes("план 2.pdf"));
    const copied = await page.evaluate((index) => (globalThis as unknown as MessagesPage).copied(index), index + 1);
    assert.equal(copied, MsgType === types.TEXT ? Msg : address);
  }
});

test("limits characters that are slow to lay out", async () => {
  await clear();
  const accents = `a${"\u0301".repeat(100_000)}`;
  const turns = "\u202ea\u2066".repeat(300_000);
  const bodies: [MsgType: Draft["MsgType"], body: (signs: string) => string | object][] = [
    [types.TEXT, (signs) => signs],
    [types.TABLE, (signs) => ({ Rows: 1, Cols: 1, Cells: [{ Row: 0, Col: 0, Text: signs }] })],
    [types.ANY_LINK, (signs) => ({ Link: "http://a.com", Desc: signs })],
    [types.FILE_NEW, (signs) => ({ Hash: hash, FileName: signs })],
    [types.MEDIA_CALL, (signs) => signs],
  ];
  /** Returns the text to lay out, without what is hidden. */
  const laidOut = () =>
    page.locator("#hsMsg-1 .messageText").evaluate((message) => {
      const copy = message.cloneNode(true) as HTMLElement;
      for (const hidden of copy.querySelectorAll("[hidden]")) hidden.remove();
      return copy.textContent ?? "";
    });
  for (const [MsgType, body] of bodies) {
    await draw({ Idx: 1, MsgType, Msg: written(body(accents)) } as Draft);
    const [marks = ""] = (await laidOut()).match(/\p{M}+/u) ?? [];
    assert.equal(marks.length, 16, `marks on a letter in type ${MsgType}`);
    await clear();
    await draw({ Idx: 1, MsgType, Msg: written(body(turns)) } as Draft);
    const { length } = await laidOut();
    assert.ok(length > 500 && length < 12_000, `${length} characters in type ${MsgType}`);
    await clear();
  }
});

test("notifies of messages as the settings say", async () => {
  const long = "x".repeat(101);
  const open = { UID: 7, UIN: 2 };
  const other = { UID: 8, UIN: 2 };
  const priv = { UINFrom: 2, UINTo: 1 };
  const note = (dialog: string, text: string, title = "Boris :") => [CMD.ce_show_notify, title, text, dialog, false];
  const cases: [message: object, settings: object, expected: unknown[]][] = [
    [{ ...other, Msg: "Tom & Ann\r\n<b> 😀" }, {}, ["ConfMsg", note("UID-8", "Tom & Ann\n<b> 😀 ")]],
    [{ ...priv, Msg: long }, {}, ["Private", note("UIN-2", `${long.slice(1)}...`)]],
    [{ ...priv, Nick: long }, {}, ["Private", note("UIN-2", "Hi ", `${long.slice(0, 30)}..:`)]],
    [open, {}, ["ConfMsg"]], // it is being read
    [{ ...other, UIN: 1 }, {}, []],
    [{ ...other, History: true }, {}, []],
    [{ ...other, noUpdateCounter: true }, {}, []],
    [other, { EventsTrayChMsg: 0 }, ["ConfMsg"]],
    [priv, { EventsPopupOnPrivateMessage: 1 }, ["open UIN-2", [CMD.ce_show_on_top], "Private", note("UIN-2", "Hi ")]],
    [{ UINFrom: 1, UINTo: 2 }, { EventsPopupOnPrivateMessage: 1 }, []],
    [{ ...priv, MsgType: types.BEEP }, {}, ["BEEP", [CMD.ce_show_on_top]]],
  ];
  const heard = await page.evaluate((cases) => {
    const { root, ovConst, draw } = globalThis as unknown as MessagesPage;
    root.SetConf(7);
    let news: unknown[] = [];
    root.$on("playSound", (_event, [sound]) => void news.push(sound));
    root.$on("selectDialog", (_event, [dialog]) => void news.push(`open ${dialog}`));
    Object.assign(globalThis, { orvaneHost: { send: (_channel: string, command: unknown) => news.push(command) } });
    return cases.map(([message, settings]) => {
      news = [];
      const before = { ...ovConst.ClientSettings };
      Object.assign(ovConst.ClientSettings, settings);
      draw({ Idx: 1, Nick: "Boris", Msg: "Hi", noNotify: false, ...message });
      Object.assign(ovConst.ClientSettings, before);
      return news;
    });
  }, cases);
  for (const [i, [message, settings, expected]] of cases.entries()) {
    assert.deepEqual(heard[i], expected, JSON.stringify([message, settings]));
  }
});
