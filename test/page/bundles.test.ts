import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { type FileRoad, findContents } from "../../core/client/modules/ovtools/files/bundleRoads.ts";
import {
  buildBundleFiles,
  collectFileList,
  routeMsgType,
} from "../../core/client/modules/ovtools/files/ovBundleFilesAssembler.ts";
import { BundleSender } from "../../core/client/modules/ovtools/files/ovBundleFilesSender.ts";
import { isSafeRelPath } from "../../core/client/modules/ovtools/files/ovPathSecurity.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { readBundle } from "../../core/client/modules/ovtools/ovRenderer/messageBodies.ts";
import { outbox } from "../../core/client/source/service/outbox/outbox.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { text } from "../../core/client/source/ui/texts.ts";
import { startServer } from "../../demo/server.ts";
import { PageSession } from "./pageSession.ts";

function chosen(path: string, content = "", type = ""): File {
  const file = new File([content], path.slice(path.lastIndexOf("/") + 1), { type, lastModified: 1 });
  return Object.assign(file, { webkitRelativePath: path.includes("/") ? path : "" });
}

test("only paths that stay in their folder on every system are safe", () => {
  for (const path of ["", "a", "a/b", "a\\b", "com0", "CONX", "..a"]) assert.ok(isSafeRelPath(path), path);
  const unsafe = [
    "/a",
    "//a",
    "C:x",
    "a//b",
    "a/b/",
    "./a",
    "a/../b",
    "a.",
    "a ",
    "a:b",
    "a?b",
    "con",
    "Con.txt",
    "b/lpt9.log",
  ];
  for (const path of unsafe) assert.ok(!isSafeRelPath(path), path);
});

test("a chosen folder becomes one bundle, a single file stays a file", async () => {
  const { BUNDLE_FILES, IMAGE_NEW, FILE_NEW } = CMD.msgType;
  const folder = await collectFileList([chosen("Top/sub/x.txt", "one"), chosen("Top/con/y.txt"), chosen("Top/sub/z")]);
  const bundle = buildBundleFiles(folder);
  assert.deepEqual(
    bundle.Files.map(({ Path, Name, Size }) => [Path, Name, Size]),
    [
      ["Top/sub", "x.txt", 3],
      ["Top/sub", "z", 0],
    ],
  );
  assert.deepEqual(
    bundle.Folders.map(({ Path, Name }) => [Path, Name]),
    [
      ["Top", "Top"],
      ["Top/sub", "sub"],
    ],
  );
  const askedFor: string[] = [];
  const contents = await findContents(bundle.Files, folder.sources, async ({ name }) => {
    askedFor.push(name);
    return `C:\\Users\\ann\\Top\\sub\\${name}`;
  });
  assert.deepEqual(
    contents.map(({ path }) => path),
    ["C:/Users/ann/Top/sub/x.txt", "C:/Users/ann/Top/sub/z"],
  );
  assert.deepEqual(askedFor, ["x.txt"]);
  const cases: [File[], number][] = [
    [[chosen("Top/x.txt")], BUNDLE_FILES],
    [[chosen("a"), chosen("b")], BUNDLE_FILES],
    [[chosen("a.png", "", "image/png")], IMAGE_NEW],
    [[chosen("a.txt")], FILE_NEW],
  ];
  for (const [files, type] of cases) assert.equal(routeMsgType(await collectFileList(files)), type);
});

test("a bundle goes out once, without what the server has, also when a question is lost and a file fails", async () => {
  await using server = await startServer();
  const session = new PageSession();
  const { root } = ovComponents;
  ovDialogsList(root);
  outbox(root);
  await session.login(server, "ann");

  const uploaded: string[] = [];
  const page: FileRoad = {
    hash: (contents) =>
      Promise.all(
        contents.map(async ({ file }) =>
          createHash("sha1")
            .update(await file.bytes())
            .digest("hex"),
        ),
      ),
    upload: async (contents) => {
      const sent = contents.filter(({ file }) => file.name !== "broken");
      uploaded.push(...sent.map(({ file }) => file.name));
      return contents.map((content) => sent.includes(content));
    },
  };
  const sender = new BundleSender(root, { page, placeOf: async () => "" }, 500);
  await server.addFile("known", Buffer.from("known"));
  server.lose(CMD.cs_files_bundle_check);
  const boris = server.uin("boris");
  root.$broadcast("OpenPrivate", [boris]);
  const files = [
    chosen("Top/known", "known"),
    chosen("Top/new", "new"),
    chosen("Top/broken", "broken"),
    chosen("Top/empty"),
  ];
  const send = async (list: File[], signal = new AbortController().signal) =>
    sender.send(await collectFileList(list), `UIN-${boris}`, () => {}, signal);
  await Promise.all([send(files), send([chosen("a", "second"), chosen("b", "bundle")])]);
  assert.deepEqual(uploaded.sort(), ["a", "b", "new"]);

  const arrived = () => session.shown.filter(({ MsgType }) => MsgType === CMD.msgType.BUNDLE_FILES);
  await session.until(() => arrived().length === 2);
  const bundles = arrived().map(({ Msg }) => readBundle(Msg));
  const { Files, FailedFileCount } = bundles.find((bundle) => bundle?.Files?.length === 4) ?? {};
  assert.equal(FailedFileCount, 1);
  assert.deepEqual(
    Files?.map(({ Name, Failed }) => [Name, Failed]),
    [
      ["known", false],
      ["new", false],
      ["broken", true],
      ["empty", false],
    ],
  );

  await assert.rejects(send([chosen("Top/broken", "broken")]), { message: text("bundle.nothingSent") });
  await assert.rejects(send(files, AbortSignal.abort()));
  await send([chosen("Top/last", "last")]);
  await session.until(() => arrived().length === 3);
});
