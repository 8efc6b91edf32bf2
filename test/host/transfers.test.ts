import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { HostMessage, HostMessages } from "../../core/client/modules/cmd/channels.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { SetLogLevel } from "../../core/service/quorlConsole.ts";
import { BundleFiles } from "../../core/service/tools/downloadBundleFiles.ts";
import { Downloads } from "../../core/service/tools/downloadFile.ts";
import { markAsDownloaded } from "../../core/service/tools/markAsDownloaded.ts";
import { BundleUploads } from "../../core/service/tools/sendBundle.ts";
import type { GetSession } from "../../core/service/tools/sendFile.ts";
import { uniqueName } from "../../core/service/tools/uniquePath.ts";
import { Uploads } from "../../core/service/tools/uploadFile.ts";
import { startServer } from "../../demo/server.ts";
import type { WebFault } from "../../demo/webFaults.ts";
import { LineClient } from "../session/lineClient.ts";

SetLogLevel(0);

const { errHost } = CMD;
const sha1 = (content: Buffer): string => createHash("sha1").update(content).digest("hex");
const big = randomBytes(25_000_000);

/** Starts a server, logs in and creates a folder. The test takes the place of the page. */
async function begin(t: TestContext) {
  const server = await startServer();
  const ann = await LineClient.login(server, "ann");
  const [device] = server.clients("ann");
  assert.ok(device);
  const { sid, uin, cid } = device;
  const folder = mkdtempSync(join(tmpdir(), "orvane-files-"));
  t.after(async () => {
    await ann.close();
    await server.close();
    rmSync(folder, { recursive: true });
  });

  const messages: HostMessage[] = [];
  const waiting = new Map<string, (data: never) => void>();
  const send = (...[code, data]: HostMessage): void => {
    messages.push([code, data] as HostMessage);
    waiting.get(code)?.(data as never);
  };
  /** Resolves with the data of the next message of this code. */
  const next = <C extends keyof HostMessages>(code: C): Promise<HostMessages[C]> =>
    new Promise((resolve, reject) => {
      waiting.set(code, resolve);
      setTimeout(() => reject(new Error(`Waited in vain for the message ${code}`)), 60_000).unref();
    });
  const count = (code: string): number => messages.filter(([sent]) => sent === code).length;

  const write = (name: string, content: Buffer): string => {
    writeFileSync(join(folder, name), content);
    return join(folder, name);
  };
  const base = `http://127.0.0.1:${server.webPort}`;
  const link = (hash: string, name: string) => `${base}/files/${hash}/${name}?sid=${sid}&uin=${uin}&cid=${cid}`;
  const session = () => ({ server: base, keys: { sid, uin, cid } });
  return { server, folder, session, send, next, count, write, link };
}

type Stage = Awaited<ReturnType<typeof begin>>;

/** Creates uploads like the host does, with a page that asks the server before each file. */
function startUploads(
  { server, send, session }: Pick<Stage, "send"> & { server: Pick<Stage["server"], "hasFile">; session: GetSession },
  mode: string,
) {
  const uploads = new Uploads({
    send(...message) {
      send(...message);
      if (message[0] !== CMD.ec_file_check_exist) return;
      const { info } = message[1] as HostMessages[typeof CMD.ec_file_check_exist];
      uploads.Upload(server.hasFile(info.Hash ?? ""), info);
    },
    session,
    mode: () => mode,
  });
  return uploads;
}

test("uploads a file completely, even if chunks fail", async (t) => {
  const stage = await begin(t);
  const { server, next, write, count } = stage;
  const faults: [mode: string, content: Buffer, ...WebFault[]][] = [
    ["stream", big],
    ["stream", Buffer.alloc(0)],
    ["block", Buffer.concat([big, Buffer.from("a")]), { answerLost: true }, { brokenAfter: 5_000_000 }],
    ["block", Buffer.concat([big, Buffer.from("b")]), { status: 500 }],
    ["block", Buffer.from("short"), { status: 400, message: "upload state lost, start from chunk 0" }],
  ];
  for (const [index, [mode, content, ...mishaps]] of faults.entries()) {
    const path = write(`${index}.bin`, content);
    for (const mishap of mishaps) server.disturb("uploading", mishap);
    const done = next(CMD.ec_file_upload_complete);
    startUploads(stage, mode).check(path, { owner: "ChatFrame", ID: 7 });
    const { Hash, fileSize, owner, ID } = await done;
    assert.deepEqual([Hash, fileSize, owner, ID], [sha1(content), content.length, "ChatFrame", 7]);
    assert.ok(server.hasFile(Hash ?? ""), `file ${index}`);
  }
  assert.equal(count(CMD.ec_file_upload_error), 0);
});

test("continues an upload in the user's next session", async (t) => {
  const stage = await begin(t);
  const { server, next, write, count } = stage;
  const path = write("first.bin", big);
  const { keys, ...login } = stage.session();
  const sids = ["ended", "ended", undefined, undefined];
  const session = () => {
    const sid = sids.length ? sids.shift() : keys.sid;
    return sid === undefined ? undefined : { ...login, keys: { ...keys, sid } };
  };
  const done = next(CMD.ec_file_upload_complete);
  startUploads({ ...stage, session }, "block").check(path, { owner: "ChatFrame" });
  await done;
  assert.ok(server.hasFile(sha1(big)));

  // If the computer changes to another network, the old connection doesn't report its end.
  t.mock.timers.enable({ apis: ["setInterval", "Date"] });
  let sid = "before";
  const requested = new Promise<void>((resolve) => {
    server.disturb("uploading", { late: () => new Promise<void>(() => resolve()) });
  });
  const sent = next(CMD.ec_file_upload_complete);
  const uploads = startUploads({ ...stage, session: () => ({ ...login, keys: { ...keys, sid } }) }, "stream");
  uploads.check(write("second.bin", Buffer.from("second")), { owner: "ChatFrame" });
  await requested;
  sid = keys.sid;
  t.mock.timers.tick(20_000);
  await sent;
  t.mock.timers.reset();
  assert.equal(count(CMD.ec_file_upload_error), 0);
});

test("reports a failed upload once, with its reason and unsent files", async (t) => {
  const stage = await begin(t);
  const { server, next, write, count } = stage;
  const uploads = startUploads(stage, "stream");
  const first = write("first.bin", big);
  const second = write("second.bin", Buffer.from("second"));
  const failures: [reason: RegExp, prepare: () => void, unsent: string[]][] = [
    [
      /connection to the server broke off/,
      () => server.disturb("uploading", { brokenAfter: 5_000_000 }),
      [first, second],
    ],
    [/Server error: 403/, () => server.disturb("uploading", { status: 403 }), [first, second]],
    // The body of this response says "error".
    [/Server error: 200/, () => server.disturb("uploading", { status: 200 }), [first, second]],
    [
      /the file has changed/,
      () => {
        const late = () => next(CMD.ec_file_upload_progress).then(() => appendFileSync(first, "more"));
        server.disturb("uploading", { late });
      },
      [first],
    ],
    [/not there any more/, () => rmSync(first), [first]],
  ];
  for (const [reason, prepare, expected] of failures) {
    const failed = next(CMD.ec_file_upload_error);
    // If a single file causes the failure, the others are still uploaded.
    const other = expected.length === 1 ? next(CMD.ec_file_check_exist) : undefined;
    prepare();
    uploads.check([first, second], { owner: "ChatFrame" });
    const { code, msg, owner, unsent } = await failed;
    assert.match(msg, reason);
    assert.deepEqual([code, owner, unsent?.map(({ path }) => path)], [errHost.eFileUpload, "ChatFrame", expected]);
    await other;
  }
  assert.equal(count(CMD.ec_file_upload_error), failures.length);
  assert.ok(server.hasFile(sha1(Buffer.from("second"))));
});

test("asks the chat server for a file if a page answers its upload", async (t) => {
  const stage = await begin(t);
  const { server, next, write } = stage;
  const answers = [false, true, false, false];
  const uploads = startUploads({ ...stage, server: { hasFile: () => answers.shift() === true } }, "block");
  const paths = ["arrived", "lost"].map((name) => write(name, Buffer.from(name)));
  for (const gatewayPage of ["<html>Log in to the hotel's network</html>", ""])
    server.disturb("uploading", { gatewayPage });
  const failed = next(CMD.ec_file_upload_error);
  uploads.check(paths, { owner: "ChatFrame" });
  assert.deepEqual(
    (await failed).unsent?.map(({ path }) => path),
    paths.slice(1),
  );
});

test("cancels an upload at every stage", async (t) => {
  const stage = await begin(t);
  const { server, next, write, count } = stage;
  const uploads = startUploads(stage, "stream");
  const stages = [
    CMD.ec_file_upload_prepare_start,
    CMD.ec_file_check_exist,
    CMD.ec_file_upload_start,
    CMD.ec_file_upload_progress,
  ] as const;
  for (const [index, code] of stages.entries()) {
    const path = write(`${index}.bin`, Buffer.concat([big, Buffer.from([index])]));
    const aborted = next(CMD.ec_file_upload_aborted);
    server.disturb("uploading", { late: 500 });
    void next(code).then(() => uploads.abortUpload());
    uploads.check(path, { owner: "ChatFrame" });
    assert.equal((await aborted).owner, "ChatFrame");
  }
  assert.equal(count(CMD.ec_file_upload_aborted), stages.length);
  assert.equal(count(CMD.ec_file_upload_complete) + count(CMD.ec_file_upload_error), 0);
});

test("replaces an older file only after a complete download", async (t) => {
  const { server, folder, send, next, count, write, link } = await begin(t);
  const downloads = new Downloads(send);
  const path = join(folder, "report.bin");
  const file = await server.addFile("report.bin", big);
  const text = await server.addFile("notes.txt", Buffer.from("tea ".repeat(100_000)));
  const url = link(file.hash, file.name);

  const fetched = await downloads.download(url, path);
  assert.deepEqual([fetched?.hash, sha1(readFileSync(path))], [file.hash, file.hash]);
  const packed = await downloads.download(link(text.hash, text.name), join(folder, "notes.txt"));
  assert.ok(packed && packed.hash === text.hash && packed.received < text.size / 10);

  const old = write("report.bin", Buffer.from("the older report"));
  const failures: [reason: RegExp, url?: string, mishap?: WebFault, size?: number][] = [
    // The response is longer than the announced size.
    [/not the file that was sent/, url, undefined, 1000],
    [/Error 404: File not found!/, link("0".repeat(40), "report.bin")],
    [/Error 500: download rejected by server/, url, { status: 500 }],
    [/connection to the server broke off/, url, { brokenAfter: 5_000_000 }],
    [/Download session is not ready/],
  ];
  for (const [reason, url, mishap, size] of failures) {
    if (mishap) server.disturb("files", mishap);
    const reported = next(CMD.ec_error);
    await assert.rejects(downloads.download(url, old, "", { size }));
    const { code, msg } = await reported;
    assert.equal(code, errHost.eFileDownload);
    assert.match(msg, reason);
  }
  assert.equal(count(CMD.ec_file_download_file_not_found), 1);

  // A download can also be aborted before the server has answered.
  server.disturb("files", { late: 1000 });
  const aborted = next(CMD.ec_file_download_aborted);
  void next(CMD.ec_file_download_start).then(() => setTimeout(() => downloads.abortDownload(), 50));
  assert.equal(await downloads.download(url, old), undefined);
  await aborted;
  assert.equal(readFileSync(old, "utf8"), "the older report");
  assert.deepEqual(readdirSync(folder).sort(), ["notes.txt", "report.bin"]);
  assert.ok(!existsSync(join(folder, "gone")));
  await assert.rejects(downloads.download(url, join(folder, "gone/report.bin")));
  assert.equal(count(CMD.ec_file_download_complete), 2);

  // While a file is being downloaded, another one can't get the same name.
  const download = downloads.download(url, join(folder, "film.bin"));
  assert.equal(await uniqueName(folder, "film.bin"), "film (1).bin");
  await download;
});

test("uploads the other files of a folder if one can't be read", async (t) => {
  const { folder, write, send, session } = await begin(t);
  const files = [folder, write("notes.txt", Buffer.from("tea"))].map((path) => {
    const { size, mtimeMs } = statSync(path);
    return { path, size, lastModified: Math.floor(mtimeMs) };
  });
  // The connection is lost when the upload begins, and restored later.
  const logins = [undefined];
  const restored: GetSession = () => (logins.length ? logins.pop() : session());
  const bundles = new BundleUploads({ send, session: restored });
  const hashes = await bundles.hash(files, "a bundle");
  assert.deepEqual(hashes, ["", sha1(Buffer.from("tea"))]);
  const ready = files.map((file, index) => ({ ...file, hash: hashes[index] ?? "" }));
  assert.deepEqual(await bundles.upload(ready, "a bundle"), [false, true]);
});

test("saves all files of a folder, even if their names collide", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-files-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const long = "n".repeat(244);
  const sent = ["plan", " plan", "\u202eplan", "Docs", `${long}1`, `${long}2`, "A.txt", "a.txt", "notes.tmp", "notes"];
  const Files = sent.map((Name) => ({
    ...{ Name, Path: "", Hash: "", LastWriteTimeUTC: "", Url: Name },
    Size: Name === "notes" ? 0 : 1,
  }));
  const bundle = { BundleID: "1", Caption: "Work", Folders: [{ Path: "Docs" }], Files };
  for (const time of ["first", "second"]) {
    const files = new BundleFiles(bundle, folder);
    const { root } = files;
    await files.fetch(
      async ({ Url: url }, target) => {
        writeFileSync(target, `${time} ${url}`);
        // Simulates a file system that doesn't distinguish upper and lower case.
        if (url === "A.txt") linkSync(target, join(folder, "Work/a.txt"));
      },
      () => {},
    );
    const names = readdirSync(root).sort();
    const short = "n".repeat(240);
    assert.deepEqual(
      names,
      ["A.txt", "Docs", "Docs (1)", "a (1).txt", "a.txt", short, `${short} (1)`]
        .concat("notes", "notes.tmp", "plan", "plan (1)", "plan (2)")
        .sort(),
    );
    const contents = names
      .filter((name) => !["Docs", "a.txt"].includes(name))
      .map((name) => readFileSync(join(root, name), "utf8"));
    const expected = sent.map((name) => (name === "notes" ? "" : `${time} ${name}`));
    assert.deepEqual(contents.sort(), expected.sort());
    // The next download finds the other files and replaces them.
    rmSync(join(root, "a.txt"));
  }
});

test("fetches the other files of a folder after a damaged one", async (t) => {
  const { server, folder, send, link } = await begin(t);
  const downloads = new Downloads(send);
  const names = ["a.txt", "gone.txt", "broken.txt", "b.txt"];
  const Files = [];
  for (const Name of names) {
    const { hash, size } = await server.addFile(Name, Buffer.from(Name));
    const Url = link(Name === "gone.txt" ? "0".repeat(40) : hash, Name);
    Files.push({ Name, Path: "", Size: size, Hash: hash, LastWriteTimeUTC: "", Url });
  }
  const files = new BundleFiles({ BundleID: "1", Caption: "Work", Folders: [], Files }, folder);
  const asked: string[] = [];
  const fetchAll = () =>
    downloads.run("Work", "", (transfer) =>
      files.fetch(
        async ({ Name, Url, Hash }, target) => {
          asked.push(Name);
          if (Name === "broken.txt") server.disturb("files", { status: 500 });
          await downloads.fetch(Url, target, transfer, () => {}, { hash: Hash });
        },
        () => {},
      ),
    );
  await assert.rejects(fetchAll(), /^Error: gone.txt, broken.txt: Error 404/);
  assert.deepEqual(readdirSync(files.root).sort(), ["a.txt", "b.txt"]);

  // A retry only requests the missing files. If the session is lost, it ends at once.
  asked.length = 0;
  for (const file of Files) file.Url = "";
  await assert.rejects(fetchAll(), /Download session is not ready/);
  assert.deepEqual(asked, ["gone.txt"]);
});

test("reports a read-only disk as such", (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-files-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const module = (name: string): string => JSON.stringify(import.meta.resolve(`../../core/service/${name}.ts`));
  const program = `
    import { makeFolder } from ${module("files")};
    import { causeText } from ${module("textTables")};
    await makeFolder(${JSON.stringify(join(folder, "Photos/summer"))}).catch((failure) => console.log(causeText(failure)));`;
  const script = 'mount -t tmpfs -o ro none "$0" && exec "$1" --input-type=module -e "$2"';
  const { stdout, stderr } = spawnSync("unshare", ["-rm", "sh", "-c", script, folder, process.execPath, program]);
  assert.match(`${stdout}${stderr}`, /^this disk can only be read$/m);
});

test("marks a received file as downloaded", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-files-"));
  const { PATH } = process.env;
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true });
  });
  const file = join(folder, "prices.xlsm");
  // Outside Windows, the stream becomes a separate file.
  await markAsDownloaded(file, "win32");
  assert.equal(readFileSync(`${file}:Zone.Identifier`, "latin1"), "[ZoneTransfer]\r\nZoneId=3\r\n");
  // Replaces the macOS command `xattr`.
  writeFileSync(join(folder, "xattr"), '#!/bin/sh\nprintf "%s\\n" "$@" > "$4.marked"\n', { mode: 0o755 });
  process.env.PATH = `${folder}:${PATH}`;
  await markAsDownloaded(file, "darwin");
  assert.match(readFileSync(`${file}.marked`, "latin1"), /^-w\ncom\.apple\.quarantine\n0081;[\da-f]{8};Orvane;\n/);
});

test("leaves no partial file if the program ends during a write", (t) => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-files-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const program = `
    import { writeAtomically } from ${JSON.stringify(import.meta.resolve("../../core/service/tools/atomicWrite.ts"))};
    writeAtomically(${JSON.stringify(join(folder, "film"))}, () => process.exit(5));`;
  assert.equal(spawnSync(process.execPath, ["--input-type=module", "-e", program]).status, 5);
  assert.deepEqual(readdirSync(folder), []);
});
