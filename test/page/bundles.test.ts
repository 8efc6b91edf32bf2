import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { BundleSource } from "../../core/client/modules/ovtools/files/bundleSources.ts";
import {
  buildBundleFiles,
  collectFileList,
  placeOfFolder,
} from "../../core/client/modules/ovtools/files/ovBundleFilesAssembler.ts";
import { BundleSender } from "../../core/client/modules/ovtools/files/ovBundleFilesSender.ts";
import { isSafeRelPath } from "../../core/client/modules/ovtools/files/ovPathSecurity.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { readBundle } from "../../core/client/modules/ovtools/ovRenderer/messageBodies.ts";
import { createOutbox } from "../../core/client/source/service/outbox/outbox.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { text } from "../../core/client/source/ui/texts.ts";
import { startServer } from "../../demo/server.ts";
import { PageSession } from "./pageSession.ts";

function chosen(path: string, content = ""): File {
  const file = new File([content], path.slice(path.lastIndexOf("/") + 1), { lastModified: 1 });
  return Object.assign(file, { webkitRelativePath: path.includes("/") ? path : "" });
}

test("accepts only paths that stay in their folder on every system", () => {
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

test("turns a chosen folder into one bundle that fits every system", async () => {
  const folder = await collectFileList(ovComponents.root, [
    chosen("Top/sub/x.txt", "one"),
    chosen("Top/con/at 12:30?.txt"),
    chosen("Top/con/at 12_30?.txt"),
    chosen("Top/sub/z"),
  ]);
  const bundle = buildBundleFiles(folder);
  assert.deepEqual(
    bundle.Files.map(({ Path, Name, Size }) => [Path, Name, Size]),
    [
      ["Top/sub", "x.txt", 3],
      ["Top/_con", "at 12_30_.txt", 0],
      ["Top/_con", "_at 12_30_.txt", 0],
      ["Top/sub", "z", 0],
    ],
  );
  assert.deepEqual(
    bundle.Folders.map(({ Path, Name }) => [Path, Name]),
    [
      ["Top", "Top"],
      ["Top/sub", "sub"],
      ["Top/_con", "_con"],
    ],
  );
});

test("finds a chosen folder by one of its files", () => {
  const cases = [
    ["/home/ann/Top/sub/x.txt", "Top/sub/x.txt", "/home/ann/Top"],
    ["C:\\Users\\ann\\Top\\x.txt", "Top/x.txt", "C:\\Users\\ann\\Top"],
    ["", "Top/x.txt", ""],
  ] as const;
  for (const [file, inside, folder] of cases) assert.equal(placeOfFolder(file, inside), folder);
});

test("sends a bundle once, without known files, also after failures", async () => {
  await using server = await startServer();
  const session = new PageSession();
  const { root } = ovComponents;
  ovDialogsList(root);
  createOutbox(root);
  await session.login(server, "ann");

  const uploaded: string[] = [];
  const sourceOf = (sources: File[]): BundleSource => {
    const contentOf = ({ Name }: { Name: string }) => sources.find(({ name }) => name === Name)?.bytes();
    return {
      hash: (files) =>
        Promise.all(
          files.map(async (file) =>
            createHash("sha1")
              .update((await contentOf(file)) ?? "")
              .digest("hex"),
          ),
        ),
      upload: async (files) => {
        const sent = files.filter(({ Name }) => Name !== "broken");
        uploaded.push(...sent.map(({ Name }) => Name));
        return files.map((file) => sent.includes(file));
      },
    };
  };
  const sender = new BundleSender(root, 500);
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
    sender.send({ ...(await collectFileList(root, list)), source: sourceOf(list) }, `UIN-${boris}`, () => {}, signal);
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
  // A second request would be refused as well.
  server.refuse(CMD.cs_files_bundle_check, 220);
  await assert.rejects(send(files), { message: text("bundle.noAnswer") });
  await send([chosen("Top/last", "last")]);
  await session.until(() => arrived().length === 3);
});
