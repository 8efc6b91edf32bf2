import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createInterface } from "node:readline";
import { DatabaseSync } from "node:sqlite";
import { afterEach, beforeEach, test } from "node:test";
import { DbWork, run } from "../../core/service/DbWork.ts";
import { updateDB, versionNeeded } from "../../core/service/dbUpdate.ts";
import { getProfilePath, profileFolder, testProfile } from "../../core/service/Profile.ts";
import { DublicateToFile, logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { OVPathes } from "../../core/service/records.ts";
import { type FreshProfile, freshProfile } from "./freshProfile.ts";

let profile: FreshProfile;
beforeEach(() => {
  profile = freshProfile();
});
afterEach(() => profile.remove());

/** Changes the database like another program would, while the client is closed. */
function outside(statements: string): void {
  const database = new DatabaseSync(profile.database);
  database.exec(statements);
  database.close();
}

test("creates the profile on the first start only", () => {
  assert.equal(getProfilePath(), `${profile.home}/orvane`);
  assert.equal(readdirSync(`${profile.home}/orvane/sounds`).length, 17);
  assert.ok(existsSync(`${profile.home}/orvane/images/256x256.png`));
  profile.start();
  assert.equal(DbWork.do.system.getAllSettings()?.verdb, versionNeeded);
  rmSync(`${profile.home}/orvane/sounds/chat.mp3`);
  testProfile(OVPathes.Index, "/opt/orvane/client");
  assert.ok(!existsSync(`${profile.home}/orvane/sounds/chat.mp3`));
});

test("exits without the template before it creates a profile", () => {
  const module = new URL("../../core/service/Profile.ts", import.meta.url);
  const program = `import { testProfile } from "${module}"; testProfile("/nowhere", "/opt/other/client")`;
  const { status, stdout } = spawnSync(process.execPath, ["--input-type=module", "-e", program], { encoding: "utf8" });
  assert.equal(status, 900 & 255);
  assert.match(stdout, /Not found: \/nowhere\/ovprofile.dat/);
  assert.ok(!existsSync(`${profile.home}/other`));
});

test("names the profile after the installation", () => {
  const cases: [executable: string, platform: string, env: NodeJS.ProcessEnv, folder: string][] = [
    ["C:\\Apps\\Chat\\client.exe", "win32", { LOCALAPPDATA: "C:\\Users\\ann\\Local" }, "C:/Users/ann/Local/Chat"],
    ["/opt/chat/client", "linux", { HOME: "/home/ann" }, "/home/ann/chat"],
    ["/Applications/Chat.app/Contents/MacOS/Chat", "darwin", { HOME: "/Users/ann" }, "/Users/ann/Chat"],
  ];
  for (const [executable, platform, env, folder] of cases) {
    assert.equal(profileFolder(executable, platform, env), folder);
  }
});

test("keeps login and settings over all migrations of an old profile", () => {
  outside(`UPDATE system SET pwd = 'secret', autoconnect = 1, srvpwd = 'gate', uin = '12', mydata = '{"ServID":1}';
           INSERT INTO ovservers (IP, port, name) VALUES ('chat.lan', 2004, 'Office')`);
  profile.start();
  const { pwd, autoconnect, srvpwd, uin, client_settings, nick } = DbWork.do.system.getAllSettings()!;
  assert.deepEqual(
    [pwd, autoconnect, srvpwd, uin, client_settings, nick],
    ["secret", 1, "gate", "12", '{"ServID":1}', ""],
  );
  assert.equal(DbWork.do.servers.getList()[0]?.secure, 0);
});

test("rolls a failed migration back, and repeats it at the next start", () => {
  outside("CREATE TABLE temp_system (hindrance)");
  DbWork.connect();
  assert.throws(updateDB, /Error occured at sql: ALTER TABLE system RENAME/);
  assert.deepEqual({ ...run("SELECT verdb, mydata FROM system")[0] }, { verdb: 10, mydata: "{}" });
  DbWork.close();
  outside("DROP TABLE temp_system");
  profile.start();
  assert.equal(DbWork.do.system.getAllSettings()?.verdb, versionNeeded);
  run("UPDATE system SET verdb = 17");
  assert.throws(updateDB, /"17" and client: "16"/);
});

test("adds what an earlier client's migration has left out", () => {
  profile.start();
  DbWork.close();
  outside("DROP TABLE users_path; ALTER TABLE system DROP COLUMN settings_crc32");
  profile.start();
  DbWork.do.userPath.set([1, 1, 2], { path: "/home/ann" });
  assert.equal(DbWork.do.userPath.get(1, 1, 2)?.path, "/home/ann");
  DbWork.do.system.setSettingsCRC32(7);
  DbWork.close();
  // Files can be received even if the database can't be written.
  DbWork.do.userPath.set([1, 1, 2], { path: "/home" });
});

test("says what to do if the database is damaged or in use", () => {
  const holder = new DatabaseSync(profile.database);
  holder.exec("BEGIN EXCLUSIVE");
  assert.throws(DbWork.connect, /database is locked.*close that program/);
  holder.close();
  writeFileSync(profile.database, "this was a database once".repeat(100));
  assert.throws(DbWork.connect, /not a database.*Put back a copy/);
  writeFileSync(profile.database, "");
  assert.throws(DbWork.connect, /no such table: system.*Put back a copy/);
  rmSync(profile.database);
  assert.throws(() => DbWork.Init(profile.database), /^Error: Can't find path: /);
});

test("reopens the database after an I/O error", () => {
  profile.start();
  const isDatabase = (file: string) => existsSync(file) && readlinkSync(file) === profile.database;
  const dead = readdirSync("/proc/self/fd").find((number) => isDatabase(`/proc/self/fd/${number}`));
  closeSync(Number(dead));
  // The new file gets the descriptor of the closed database, and can't be written.
  assert.equal(openSync("/dev/null", "r"), Number(dead));
  const save = () => DbWork.do.userStorage.set([-1, -1, "draft"], { value: "Some words" });
  assert.throws(save, /Error occured/);
  save();
  DbWork.close();
  profile.start();
  assert.equal(DbWork.do.userStorage.get(-1, -1, "draft")?.value, "Some words");
});

test("keeps all confirmed writes of a killed client", async () => {
  profile.start();
  DbWork.close();
  const module = new URL("../../core/service/DbWork.ts", import.meta.url);
  const program = `
    import { writeSync } from "node:fs";
    import { DbWork } from "${module}";
    DbWork.Init(process.argv[1]);
    DbWork.connect();
    for (let n = 1; ; n++) {
      DbWork.do.userStorage.set([-1, -1, "row" + n], { value: String(n) });
      writeSync(1, n + "\\n");
    }`;
  const client = spawn(process.execPath, ["--input-type=module", "-e", program, profile.database], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let confirmed = 0;
  for await (const line of createInterface(client.stdout)) {
    confirmed = Number(line);
    if (confirmed === 50) client.kill("SIGKILL");
  }
  if (client.exitCode === null && client.signalCode === null) await once(client, "exit");
  assert.ok(confirmed >= 50);
  profile.start();
  assert.equal(DbWork.do.userStorage.get(-1, -1, `row${confirmed}`)?.value, String(confirmed));
  assert.ok(run("SELECT name FROM user_storage").length >= confirmed);
});

test("stores a password unless this server and user have a token", () => {
  profile.start();
  const { system, reconnectToken } = DbWork.do;
  reconnectToken.set(["server", 1], { token: "t", expired: "", enc: "safe" });
  system.savePwd("kept out", "", "server", 1);
  assert.equal(system.loadPrvPwd()?.pwd, "");
  system.savePwd("stored", "", "server", 2);
  system.saveAutoconnect(true, 2, "ann");
  assert.deepEqual({ ...system.loadPrvPwd() }, { pwd: "stored", autoconnect: 1, srvpwd: "", uin: "2", nick: "ann" });
  reconnectToken.dropOther("server", 2);
  assert.deepEqual(reconnectToken.get(), []);
});

test("replaces every row that an earlier version left for a key", () => {
  profile.start();
  const { userStorage } = DbWork.do;
  for (const value of ["old", "new"]) run("INSERT INTO user_storage VALUES (-1, -1, 'draft', ?)", [value]);
  assert.equal(userStorage.get(-1, -1, "draft")?.value, "new");
  userStorage.set([-1, -1, "draft"], { value: "newest" });
  assert.equal(userStorage.get(-1, -1, "draft")?.value, "newest");
  userStorage.remove(-1, -1, "draft");
  assert.equal(userStorage.get(-1, -1, "draft"), undefined);
});

test("never gives a deleted server's ID to a new one", () => {
  profile.start();
  const { servers, userStorage } = DbWork.do;
  const server = { IP: "a.lan", port: 2004, name: "A", description: "", alternate_ip: "", alternate_port: "" };
  const add = (): number => servers.addServer({ ...server, pwd: "", secure: 0 });
  const first = add();
  userStorage.set([first, 1, "draft"], { value: '"for A only"' });
  servers.delServer(first);
  const second = add();
  assert.equal(userStorage.get(second, 1, "draft"), undefined);
  DbWork.do.system.setClientSettings(JSON.stringify({ ServID: second }));
  servers.delServer(second);
  assert.ok(add() > second);
});

test("logs no password or token, even if a statement fails", () => {
  profile.start();
  const log = `${profile.home}/node.log`;
  DublicateToFile(log);
  SetLogLevel(logLevel.L_Full);
  try {
    const address = { IP: "chat.lan", port: 2004, name: "Office", description: "" };
    const id = DbWork.do.servers.addServer({
      ...address,
      pwd: "SECRET",
      alternate_ip: "",
      alternate_port: "",
      secure: 1,
    });
    DbWork.do.servers.saveServer(id, { ...DbWork.do.servers.getList()[0]!, pwd: "SECRET" });
    DbWork.do.system.savePwd("SECRET", "SECRET", "server", 1);
    DbWork.do.system.setClientSettings('{"NetworkProxyUserPass":"SECRET"}');
    DbWork.do.reconnectToken.set(["server", 1], { token: "SECRET", expired: "", enc: "safe" });
    DbWork.do.userStorage.set([-1, -1, "token"], { value: "SECRET" });
    DbWork.do.userStorage.get(-1, -1, "token");
    DbWork.do.system.loadPrvPwd();
    DbWork.do.reconnectToken.get();
    DbWork.do.system.getAllSettings();
    run("CREATE TRIGGER full BEFORE UPDATE ON reconnect_token BEGIN SELECT RAISE(ABORT, 'disk full'); END");
    assert.throws(() => DbWork.do.reconnectToken.set(["server", 1], { token: "SECRET", expired: "", enc: "hwid" }));
    assert.equal(DbWork.do.reconnectToken.get()[0]?.enc, "safe");
  } finally {
    SetLogLevel(logLevel.INFO);
  }
  const lines = readFileSync(log, "utf8");
  assert.match(lines, /INSERT INTO ovservers/);
  assert.doesNotMatch(lines, /SECRET/);
});

test("accepts updates from servers with a login by an earlier client", () => {
  profile.start();
  const { userStorage } = DbWork.do;
  const isAccepted = (server: number) => userStorage.get(server, -1, "acceptsUpdates") !== undefined;
  DbWork.close();
  // An earlier client has logged in to server 1, but not to server 2.
  outside("PRAGMA user_version = 0; INSERT INTO user_storage VALUES (1, 12, 'x', '1'), (2, -1, 'x', '1')");
  profile.start();
  userStorage.set([3, 12, "x"], { value: "1" });
  DbWork.close();
  profile.start();
  assert.deepEqual([1, 2, 3].map(isAccepted), [true, false, false]);
});
