/*
 * Plays both ends of a direct file transfer in one process, over the loopback address and real
 * temporary folders. DirectUpload makes the offer, OfferedFiles holds what the receiver accepted,
 * and OvFtpServer writes what arrives. The order matters: the offer yields the file list,
 * expectFiles opens a port for that list, and the upload is started with that port. Later tests
 * replace one end, by a bare FTP connection, by OfferedFiles alone, or by a scripted server whose
 * data port can't be reached.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import type { DirectTransfer, OfferedFile } from "../../core/client/modules/cmd/channelRecords.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { CreateFtpConnection } from "../../core/service/ovFtpClient.ts";
import { OvFtpServer } from "../../core/service/ovFtpServer.ts";
import { logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { causeText } from "../../core/service/textTables.ts";
import { DirectUpload } from "../../core/service/tools/directUploadFile.ts";
import { OfferedFiles } from "../../core/service/tools/offeredFiles.ts";

SetLogLevel(logLevel.ERROR);

/**
 * The sender's number in text form is both the login name and the password for FTP, so "7" with
 * "7" is let in below, while "9" with "9" and "7" with "8" get a 530.
 */
const [sender, receiver] = [7, 8];
const range = { first: 21_000, last: 29_000 };

function folder(t: TestContext): string {
  const path = mkdtempSync(join(tmpdir(), "orvane-direct-"));
  t.after(() => rmSync(path, { recursive: true }));
  return path;
}

/** Returns the content of each file below a folder, by path. */
const content = (root: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(root, { withFileTypes: true, recursive: true })
      .map((entry) => join(entry.parentPath, entry.name))
      .sort()
      .map((path) => [relative(root, path), readText(path)]),
  );

/**
 * Makes the value that two folder trees are compared by. Texts of up to 100 characters stay
 * readable in a failed assertion, while longer ones, such as the picture of 3,000,000 bytes,
 * shrink to a hash.
 */
function readText(path: string): string {
  try {
    const text = readFileSync(path, "latin1");
    return text.length > 100 ? createHash("sha1").update(text).digest("hex") : text;
  } catch {
    // Reading a folder throws, which gives it an entry of its own, so empty folders count in a
    // comparison too.
    return "<folder>";
  }
}

/** Starts the receiving side, which expects one sender. */
function expectFiles(t: TestContext, root: string, files: OfferedFile[], folders: string[] = []) {
  const server = new OvFtpServer(() => ({ control: range, data: range }));
  t.after(() => server.stop());
  // Settles with the flag that the server passes when the sender's connection is over: true after
  // a complete transfer, false if an accepted file is still outstanding.
  const { promise: ended, resolve: closeConnection } = Promise.withResolvers<boolean>();
  const failures: string[] = [];
  const failed = (cause: string): void => void failures.push(cause);
  const offered = new OfferedFiles({ files, folders });
  const port = server.addUser({ uin: sender, folder: root, offered, closeConnection, failed });
  return { server, port, ended, failures, offered };
}

test("transfers files and folders directly, without replacing any", async (t) => {
  const [from, to] = [folder(t), folder(t)];
  mkdirSync(join(from, "Photos/summer"), { recursive: true });
  mkdirSync(join(from, "Photos/empty"));
  writeFileSync(join(from, "Photos/a.jpg"), Buffer.alloc(3_000_000, "picture"));
  writeFileSync(join(from, "Photos/summer/a • b.txt"), "");
  for (let n = 0; n < 200; n++) writeFileSync(join(from, `Photos/summer/${n}`), `small ${n}`);
  // This link leads back to its own ancestor, so following it would go round in circles. The
  // expected result leaves it out.
  symlinkSync(from, join(from, "Photos/back"));
  writeFileSync(join(from, "notes.txt"), "new notes");
  // The receiver already has a Photos folder and a notes.txt, so both top names of the transfer
  // collide and have to move to "Photos (1)" and "notes (1).txt".
  mkdirSync(join(to, "Photos"));
  writeFileSync(join(to, "Photos/a.jpg"), "mine");
  writeFileSync(join(to, "notes.txt"), "my notes");

  const commands: [code: string, ...args: unknown[]][] = [];
  const messages: unknown[][] = [];
  const upload = new DirectUpload(
    (...command) => commands.push(command),
    (...message) => messages.push(message),
  );
  // If the user logs out while the folders are read, the files must not be offered in the next user's name.
  const late = upload.offer(receiver, sender, [join(from, "Photos")]);
  // The abort has to come before the await, while the offer is still reading folders. That it has
  // sent no message shows later, when the list holds just the one from the second offer.
  upload.abort();
  await late;
  await upload.offer(receiver, sender, [join(from, "notes.txt"), join(from, "Photos")]);
  const offer = messages[0]?.[1] as DirectTransfer;
  // The offer lists folders as well, marked by dir. The receiver gets the files with their sizes
  // here and the folder separately as "/Photos".
  const files = offer.FilesList.filter(({ dir }) => !dir).map(({ filePath, size }) => ({ path: filePath, size }));
  const { port, ended } = expectFiles(t, to, files, ["/Photos"]);

  const Port = await port;
  await upload.start({ UIN: 9, Port, Interfaces: "127.0.0.1" });
  assert.equal(messages.length, 1, "another user's acceptance changes nothing");
  await upload.start({ UIN: receiver, Port, Interfaces: "127.0.0.2,127.0.0.1" });

  assert.equal(await ended, true);
  // Takes out the three entries that existed before the transfer, so that rest holds exactly what
  // the transfer created.
  const { "notes.txt": notes, Photos, "Photos/a.jpg": picture, ...rest } = content(to);
  assert.deepEqual([notes, Photos, picture], ["my notes", "<folder>", "mine"]);
  // Derives the result from the source: "Photos/summer/a • b.txt" becomes "Photos (1)/summer/a _
  // b.txt", because the bullet is replaced in the received name.
  const expected = Object.entries(content(from))
    .filter(([path]) => !path.startsWith("Photos/back"))
    .map(([path, text]) => [
      path.replace("Photos", "Photos (1)").replace("notes", "notes (1)").replace("•", "_"),
      text,
    ]);
  assert.deepEqual(rest, Object.fromEntries(expected));

  // 200 small files, the empty one, the picture and the notes make 203. Folders are not counted.
  assert.equal(commands.filter(([code]) => code === CMD.cs_files_internal_sended_ok_idx).length, 203);
  assert.deepEqual(commands.at(-1), [CMD.cs_files_success_recieved, receiver]);
  assert.equal(messages.at(-1)?.[0], CMD.ec_file_direct_upload_complete);
  assert.equal(upload.isUnderWay, false);
  await assert.rejects(once(connect(Port, "127.0.0.1"), "connect"), "the port is closed after the transfer");
  await upload.offer(receiver, sender, [join(from, "notes.txt")]);
  await assert.rejects(upload.start({ UIN: receiver, Port, Interfaces: "127.0.0.1" }), (failure) =>
    causeText(failure).includes("the other computer"),
  );
});

test("accepts only the expected sender and the files that were accepted", async (t) => {
  // The target is one level below the temporary folder and doesn't exist yet. Listing its parent
  // later would therefore reveal a file written beside it.
  const to = join(folder(t), "received");
  const paths = ["../../up.txt", "/etc/up.txt", "C:\\up.txt", "a/../../../up.txt"];
  const { server, port, ended, failures, offered } = expectFiles(
    t,
    to,
    [...paths, "half.bin"].map((path) => ({ path, size: 1000 })),
    ["/../outside"],
  );
  const login = { host: "127.0.0.1", port: await port };
  const file = join(folder(t), "file");
  writeFileSync(file, "text");
  const nothing = (): void => {};

  await assert.rejects(CreateFtpConnection({ ...login, login: "9", pwd: "9" }), /530/);
  await assert.rejects(CreateFtpConnection({ ...login, login: "7", pwd: "8" }), /530/);
  const connection = await CreateFtpConnection({ ...login, login: "7", pwd: "7" });
  await assert.rejects(
    CreateFtpConnection({ ...login, login: "7", pwd: "7" }),
    /530/,
    "the sender is already connected",
  );
  await assert.rejects(connection.fileList("/"), /502/);
  const large = join(folder(t), "large");
  writeFileSync(large, Buffer.alloc(1_000_000));
  // The offer said 1000 bytes, so a million are refused. The refusal doesn't use up the offer,
  // since the same path is accepted in the loop below with 4 bytes; a file smaller than announced
  // is fine.
  await assert.rejects(connection.upload(large, "/etc/up.txt", 1_000_000, nothing), /451/);
  for (const path of paths) await connection.upload(file, path, 4, nothing);
  await connection.md("../outside/deep");
  // An accepted folder doesn't admit files that were not listed, as "outside/up.txt" shows. The
  // last path would land where "/etc/up.txt" has already arrived.
  for (const path of [".config/autostart/up.desktop", "outside/up.txt", "etc/up.txt"])
    await assert.rejects(connection.upload(file, path, 4, nothing), /553/, path);
  await assert.rejects(connection.md(".config"), /553/);
  assert.deepEqual(
    offered.arrived,
    paths.map((path) => ({ path, size: 4 })),
  );
  assert.deepEqual(Object.keys(content(join(to, ".."))), [
    "received",
    "received/C_",
    "received/C_/up.txt",
    "received/a",
    "received/a/up.txt",
    "received/etc",
    "received/etc/up.txt",
    "received/outside",
    "received/outside/deep",
    "received/up.txt",
  ]);

  // A client that crashes ends its streams as if everything had been sent.
  const uploading = assert.rejects(
    connection.upload(file, "half.bin", 4, () => setImmediate(() => connection.close())),
  );
  // The file half.bin was offered but has not arrived, so the end counts as incomplete. The
  // rejection of the upload is already being handled by the assertion created above, before this
  // wait.
  assert.equal(await ended, false);
  await uploading;
  assert.deepEqual(content(to)["half.bin"], undefined);
  assert.ok(!readdirSync(to).some((name) => name.endsWith(".tmp")));
  // Refused and broken uploads are not reported to the receiving user, unlike the failure to write
  // further down.
  assert.deepEqual(failures, []);
  server.stop();

  // The target lies below a regular file, so no folder can be created there, whatever rights the
  // process has.
  const locked = expectFiles(t, join(file, "no folder"), [{ path: "a", size: 4 }]);
  const next = await CreateFtpConnection({ ...login, port: await locked.port, login: "7", pwd: "7" });
  await assert.rejects(next.upload(file, "a", 4, nothing), /451/);
  assert.equal(locked.failures.length, 1, "the receiving user learns why nothing can be written");
});

test("limits the folders that a sender can create", () => {
  const files = [{ path: "Photos/summer/a.jpg", size: 1 }];
  const folders = Array.from({ length: 12_000 }, (_, n) => `Photos/${n}/deep`);
  const allowed = (offered: OfferedFiles, paths: string[]) => paths.filter((path) => offered.allowsFolder(path)).length;

  const oneFile = new OfferedFiles({ files, folders: [] });
  assert.equal(allowed(oneFile, ["Photos", "Photos/summer"]), 2);
  // Without an accepted folder, just the parents of the listed files are allowed. "Photos/sum" is
  // the beginning of a name, not a parent.
  assert.equal(allowed(oneFile, [...folders, "Photos/sum"]), 0);
  const wholeFolder = new OfferedFiles({ files, folders: ["/Photos"] });
  // Each accepted path creates two folders, "Photos/0" and "Photos/0/deep" for example, so 5000
  // paths make 10,000 new folders and the remaining 7000 are refused.
  assert.equal(allowed(wholeFolder, folders), 5000, "each is created with its parent");
  // The parent of a listed file stays allowed after the limit is reached, or the file itself could
  // not be stored.
  assert.ok(wholeFolder.allowsFolder("Photos/summer"));
  const manyFolders = new OfferedFiles({ files, folders: folders.map((_, n) => `/${n}`) });
  assert.equal(allowed(manyFolders, Array.from(folders.keys(), String)), 10_001);
});

test("accepts many files of one name as quickly as others", () => {
  /** Returns the processor time from the offer to the arrival of its last file. */
  const timeOf = (pathOf: (n: number) => string): number => {
    const before = process.cpuUsage();
    // The size equals the position, so files that share a name can be told apart: sizeOf has to
    // give 0, 1, 2 and so on, in the order of the offer. A size of 0 is a valid answer.
    const files = Array.from({ length: 50_000 }, (_, size) => ({ path: pathOf(size), size }));
    const offered = new OfferedFiles({ files, folders: [] });
    for (const { path, size } of files) {
      assert.equal(offered.sizeOf(path), size);
      // Marks the file as arrived, which moves sizeOf on to the next one of that name.
      offered.add(path, size);
    }
    assert.ok(offered.isComplete);
    return process.cpuUsage(before).user;
  };
  const usual = timeOf((n) => `${n}.txt`);
  // Walking past all arrived files of the name at each step would take about 1.25 billion steps
  // for 50,000 files, far beyond this margin, which is there for ordinary fluctuation.
  assert.ok(timeOf(() => "a.txt") < 5 * usual);
});

test("names the firewall if it blocks only the data connection", async (t) => {
  // Both passive answers name port 1: EPSV directly, PASV as high and low byte, 0 * 256 + 1. The
  // login succeeds, but the data connection finds nobody listening.
  const answers: Record<string, string> = {
    USER: "331",
    PASS: "230",
    EPSV: "229 (|||1|)",
    PASV: "227 (127,0,0,1,0,1)",
  };
  const server = createServer((socket) => {
    socket.write("220 Hello\r\n");
    socket.on("data", (line) => socket.write(`${answers[String(line).slice(0, 4)] ?? "200"} \r\n`));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const connection = await CreateFtpConnection({ host: "127.0.0.1", port, login: "a", pwd: "a" });
  await assert.rejects(connection.fileList("/"), (failure) => causeText(failure).includes("firewall"));
  // A server finishes closing when its last connection has ended, so the client has to let go
  // first.
  connection.close();
});
