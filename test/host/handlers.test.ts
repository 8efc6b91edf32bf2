/*
 * Sends commands to the host's handlers as the page would, and checks the answers, the database
 * and the messages sent without a request. Before each test a new profile is created and its
 * database migrated, and then startHost builds the handlers on top of it. The tests steer the host
 * through shared variables: login and addresses are read anew whenever a handler asks for them, so
 * changing them takes effect without a restart. Calling startHost again imitates a restart with
 * the same profile.
 */
import assert from "node:assert/strict";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { afterEach, beforeEach, test } from "node:test";
import type { ClientSettings, ServerEntry } from "../../core/client/modules/cmd/channelRecords.ts";
import type { HostCommand, HostMessage } from "../../core/client/modules/cmd/channels.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { DbWork, run } from "../../core/service/DbWork.ts";
import { loadClientSettings, startMode } from "../../core/service/host/clientSettings.ts";
import { type HostContext, runHostCommand } from "../../core/service/host/handlers.ts";
import { serverHandlers } from "../../core/service/host/serverHandlers.ts";
import { settingsHandlers } from "../../core/service/host/settingsHandlers.ts";
import { type LiveLogin, storageHandlers } from "../../core/service/host/storageHandlers.ts";
import { OVServer } from "../../core/service/records.ts";
import { getSentinel } from "../../core/service/session/tokenStore.ts";
import { until } from "../until.ts";
import { type FreshProfile, freshProfile } from "./freshProfile.ts";

let profile: FreshProfile;
let ask: (...message: HostCommand) => Promise<unknown>;
let login: LiveLogin | undefined;
/**
 * The very object that the handlers work on, so a test sees their changes without asking. It is
 * replaced with each startHost.
 */
let settings: ClientSettings;
/** The addresses from which the host searches for servers. */
let addresses: string[];
/** The messages that the host has sent without a request. */
let messages: HostMessage[];

beforeEach(() => {
  profile = freshProfile();
  // The database has to be open and migrated before startHost, which loads the client settings.
  profile.start();
  login = undefined;
  addresses = [];
  messages = [];
  ask = startHost();
});
afterEach(() => profile.remove());

/** Creates the handlers like a start of the client: the profile stays, the IDs in the server list are new. */
function startHost(): typeof ask {
  const send: HostContext["send"] = (...message) => void messages.push(message);
  const host: HostContext = { settings: loadClientSettings(), servers: {}, send, setLanguage: () => {} };
  settings = host.settings;
  const handlers = {
    ...settingsHandlers(host),
    ...serverHandlers(host, () => addresses.map((ip) => ({ ip, mac: "" }))),
    ...storageHandlers(host, () => login),
  };
  return async (...message) => {
    const outcome = await runHostCommand(handlers, message, ({ code }) => `error ${code}`);
    // The clone gives the test a copy, so later changes in the host can't alter an answer already
    // received, and a value that can't be cloned fails here. Refusals are returned like answers,
    // not thrown.
    return structuredClone("refused" in outcome ? outcome.refused : outcome.answer);
  };
}

async function addServer(host: string): Promise<{ ServerID: number; ID: string }> {
  // If the host refuses, the refusal is what comes back here, and the test of duplicates compares
  // it.
  const answer = await ask(CMD.ce_add_server, host, 2004, "Office", "", "gate word", "", "", false);
  return answer as { ServerID: number; ID: string };
}

test("takes only the name of a saved server from network answers", async () => {
  const { ID, ServerID } = await addServer("127.0.1.255");
  const ServName = "N".repeat(5000);
  // Everything an answer might claim about a server, including another address, ID and password
  // flag. For the saved server just the name may get through.
  const hostile = { ServName, ServHost: "evil", AltHost: "evil", ID: "x", ServerID: 9, Secured: "1", ServPass: true };
  const network = createSocket({ type: "udp4", reuseAddr: true }).bind(2004, "127.0.1.255");
  await once(network, "listening");
  network.on("message", (_request, { port, address }) => {
    // The answer with port 2004 matches the saved server, while the one with 2010 fits none and
    // has to appear as a new entry.
    for (const Port of [2004, 2010]) network.send(JSON.stringify({ ...hostile, Port }), port, address);
  });
  // Set after the socket is listening, since a search sent earlier would get no answer.
  addresses = ["127.0.1.1"];
  await ask(CMD.ce_get_server_list);
  await until("the answer from the network", () => messages.length > 1);
  network.close();
  const list = structuredClone(messages[1]?.[1]) as Record<string, ServerEntry>;
  const { ServHost, AltHost, ServPass, Secured } = list[ID]!;
  assert.deepEqual([ServHost, AltHost, ServPass, Secured], ["127.0.1.255", "", "gate word", 0]);
  // The 5000 characters of the name are cut to 200.
  assert.equal(list[ID]?.ServName, ServName.slice(0, 200));
  assert.equal(list[ID]?.ServerID, ServerID);
  const found = Object.values(list).find(({ Port }) => Port === 2010)!;
  // The entry takes the address that the answer came from, not the claimed "evil", and has no
  // ServerID because it isn't saved.
  assert.deepEqual([found.ServHost, found.ServerID], ["127.0.1.255", undefined]);
  assert.ok(found.ServPass && found.Secured, "a password must not be sent in the clear");
  // With no address to search from, the list still has to contain the server found before.
  addresses = [];
  assert.deepEqual(Object.keys((await ask(CMD.ce_get_server_list)) as object), Object.keys(list));
});

test("adds, changes and deletes servers, and refuses duplicates", async () => {
  const { ServerID, ID } = await addServer("a.lan");
  const refusal = (code: number, ...params: unknown[]) => ({ code, msg: `error ${code}`, params });
  const { eDuplicateServer, eUnknownServerID } = CMD.errHost;
  // Host and port make a duplicate, and the refusal carries the ID of the existing entry.
  assert.deepEqual(await addServer("a.lan"), refusal(eDuplicateServer, "a.lan", 2004, ID));
  // The password must not be readable in the table.
  assert.doesNotMatch(JSON.stringify(run("SELECT * FROM ovservers")), /gate word/);

  const change = (host: string, row: number): Promise<unknown> =>
    ask(CMD.ce_modify_server, host, 2004, "Office", "", "", "", "", true, row);
  await addServer("b.lan");
  assert.deepEqual(await change("b.lan", ServerID), refusal(eDuplicateServer, "b.lan", 2004));
  assert.deepEqual(await change("c.lan", 77), refusal(eUnknownServerID, 77));
  assert.equal(await change("c.lan", ServerID), undefined);
  // The entry keeps its ID when its host changes, so the page can go on using it.
  assert.equal(((await ask(CMD.ce_get_server_list)) as Record<string, ServerEntry>)[ID]?.ServHost, "c.lan");

  // Makes inserts fail but leaves updates alone, so the change below fails for its own reason.
  // Errors that are not refusals arrive with code 0 and the message of the database.
  run("CREATE TRIGGER broken BEFORE INSERT ON ovservers BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END");
  const failure = { code: 0, msg: "disk I/O error", params: [] };
  assert.deepEqual(await addServer("d.lan"), failure);
  // If the database can't grow, SQLite reports a full disk.
  run("PRAGMA max_page_count = 1");
  // SQLite doesn't lower the page limit below the current size, so the file is frozen as it is. A
  // host of 100,000 characters needs new pages, whereas a short one might still fit.
  assert.deepEqual(await change("d".repeat(100_000), ServerID), { ...failure, msg: "the disk is full" });

  assert.deepEqual(await ask(CMD.ce_del_server, `${ServerID}`), undefined);
  assert.equal(((await ask(CMD.ce_get_server_list)) as Record<string, ServerEntry>)[ID], undefined);
});

test("remembers a login only as far as the user wants", async () => {
  // Tokens are kept by server and user, so this has to match the "server" in the key of the token
  // below.
  OVServer.ServerID = "server";
  const { reconnectToken } = DbWork.do;
  const save = (password: string, remember: boolean): Promise<unknown> =>
    ask(CMD.ce_save_autoconnect_server, password, remember, "gate", 12, "ann");
  const load = async (): Promise<unknown[]> => {
    const { pwd, autoconnect, srvpwd } = (await ask(CMD.ce_load_autoconnect_server)) as Record<string, unknown>;
    return [pwd, autoconnect, srvpwd];
  };
  assert.deepEqual(await load(), ["", 0, ""]);
  assert.deepEqual(await save("secret", true), undefined);
  assert.deepEqual(await load(), ["secret", 1, "gate"]);
  // An empty password replaces the stored one, but the wish to connect automatically stays.
  await save("", true);
  assert.deepEqual(await load(), ["", 1, "gate"]);

  reconnectToken.set(["server", 12], { token: "t", expired: "", enc: "safe" });
  // While there is a token, the page gets a placeholder in place of a password.
  assert.deepEqual(await load(), [getSentinel(), 1, "gate"]);
  await save(getSentinel(), true);
  await save("other", true);
  // Shows what was stored meanwhile: neither the placeholder nor "other" was kept as a password,
  // as nothing is left once the token is gone.
  reconnectToken.dropAll();
  assert.deepEqual(await load(), ["", 1, "gate"]);

  run("UPDATE system SET pwd = 'damaged'");
  // A password that can't be read also switches off the automatic login, while the server's
  // password survives.
  assert.deepEqual(await load(), ["", 0, "gate"]);
  reconnectToken.set(["elsewhere", 5], { token: "t", expired: "", enc: "safe" });
  // Not remembering clears the tokens too, even this one, which belongs to another server and
  // user.
  await save("", false);
  assert.deepEqual(await load(), ["", 0, ""]);
  assert.deepEqual(reconnectToken.get(), []);
});

test("starts hidden only if the login is remembered", async () => {
  const { reconnectToken, system } = DbWork.do;
  await ask(CMD.ce_set_client_settings, { GeneralMainWindow: 1 });
  assert.equal(startMode(), "normal");
  await ask(CMD.ce_save_autoconnect_server, "secret", true, "", 12, "ann");
  assert.equal(startMode(), "hidden");
  // The token is set before the password is cleared, so it alone now has to keep the start hidden.
  reconnectToken.set(["server", 12], { token: "t", expired: "", enc: "safe" });
  system.clearPwd();
  assert.equal(startMode(), "hidden");
  // As after the server has refused the token.
  reconnectToken.dropAll();
  assert.equal(startMode(), "normal");
});

test("restores settings and the download folder after a restart", async () => {
  // Paths as users type them, and a cleared field.
  for (const typed of ["~/Files", "Files", ""]) {
    await ask(CMD.ce_set_client_settings, { SendFilesInputFilesDir: typed });
    // All three inputs end up as the same folder: a relative path is taken from the home folder,
    // and an empty field gives the default.
    assert.equal(settings.download_folder, `${profile.home}/Files`, typed);
  }
  // A new download folder replaces the default folders of users, but not those that the user has chosen.
  const { userPath } = DbWork.do;
  // The first has the form of a default folder, number and name below the download folder, and is
  // recognised despite its backslashes. The second is a folder of the user's own choice and has to
  // survive.
  const places = { 12: `${profile.home}\\Files\\12 - Sales`, 13: `${profile.home}/Files/Plans` };
  for (const [uin, path] of Object.entries(places)) userPath.set([1, 1, uin], { path });
  const folder = `${profile.home}\\Завантаження`;
  const saved = { SendFilesInputFilesDir: folder, ServID: 3, CRC32: 77 };
  assert.deepEqual(await ask(CMD.ce_set_client_settings, saved), undefined);
  assert.deepEqual([userPath.get(1, 1, 12)?.path, userPath.get(1, 1, 13)?.path], [undefined, places[13]]);
  assert.match(run<{ client_settings: string }>("SELECT client_settings FROM system")[0]!.client_settings, /\\u0417/);
  // Saving one setting must leave the others alone: the folder saved before is still there after
  // the restart.
  await ask(CMD.ce_set_client_settings, { ServID: 4 });
  startHost();
  assert.equal(settings.client_settings.ServID, 4);
  assert.equal(settings.download_folder, folder.replace("\\", "/"));
});

test("stores values of the page for saved servers only", async () => {
  const { ID } = await addServer("a.lan");
  // 0 and false have to come back as themselves, not as a missing value. Each round overwrites the
  // last under the same key.
  for (const value of ["text", { a: [1, null] }, 0, false]) {
    assert.deepEqual(await ask(CMD.ce_storage_save, ID, 12, "v", value), undefined);
    assert.deepEqual(await ask(CMD.ce_storage_get, ID, 12, "v"), value);
  }
  // Without server and user, a value is stored under -1 and -1. Of two saves started together, the
  // later one wins.
  await Promise.all([1, 2].map((value) => ask(CMD.ce_storage_save, "", "", "WindowSizes", value)));
  assert.equal(DbWork.do.userStorage.get(-1, -1, "WindowSizes")?.value, "2");
  assert.deepEqual(await ask(CMD.ce_storage_save, "unknown", 12, "v", 1), undefined);
  // One row for "v" and one for "WindowSizes"; the save for the unknown server was dropped without
  // a refusal.
  assert.equal(run("SELECT * FROM user_storage").length, 2);

  run("UPDATE user_storage SET value = '{damaged'");
  assert.deepEqual(await ask(CMD.ce_storage_get, ID, 12, "v"), null);
  // Both rows were damaged, but just the one that was read has been deleted.
  assert.equal(run("SELECT * FROM user_storage").length, 1);

  await ask(CMD.ce_profile_save, ID, 7, 3, { Nick: "Bob" });
  assert.deepEqual(await ask(CMD.ce_profile_get, ID, 7), { profile: { Nick: "Bob" }, change_id: 3 });
  await ask(CMD.ce_statistics_save, ID, 12, { clicks: 2 });
  const data = (await ask(CMD.ce_statistics_get, ID, 12)) as Record<string, unknown>;
  // The time of saving is added by the host, in the form 2001-02-03 04:05:06.
  assert.match(String(data.last_update), /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);
  assert.equal(data.clicks, 2);
});

test("keeps a separate list of dialogs for each user", async () => {
  await addServer("a.lan");
  const save = (entries: object): Promise<unknown> => ask(CMD.ce_history_set_dialogs, { ...entries });
  // The list arrives as JSON text. If there is none, the empty answer is turned into null, so that
  // parsing doesn't throw.
  const load = async (): Promise<unknown> => JSON.parse(((await ask(CMD.ce_history_get_dialogs)) as string) || "null");
  // The port is text here but was saved as a number, and the login still has to find its server.
  login = { uin: 1, host: "a.lan", port: "2004" };
  await save({ 2: "old", 3: "kept" });
  await save({ 1: "new", 2: "new" });
  // Saving merges: 2 is overwritten, 1 is added, and 3 stays from the first call.
  assert.deepEqual(await load(), { 1: "new", 2: "new", 3: "kept" });
  login = { ...login, uin: 2 };
  assert.equal(await load(), null);
  login = { ...login, uin: 1 };
  // A message must not rewrite the whole list of dialogs.
  const everybody = Object.fromEntries(Array.from({ length: 2000 }, (_, uin) => [uin, "somebody"]));
  await save(everybody);
  const everybodyStored = () => run("SELECT history FROM dialogs_history");
  const before = everybodyStored();
  await save({ 7: "again" });
  // The single entry must have been stored outside this column, and loading lays it over the large
  // list.
  assert.deepEqual(everybodyStored(), before);
  assert.deepEqual(await load(), { ...everybody, 7: "again" });
  run("UPDATE dialogs_history SET history = 'damaged'");
  assert.deepEqual(await save({ 4: "again" }), undefined);
  // The damaged list is lost, but 7 survives because it was stored apart from it, and 4 can still
  // be added.
  assert.deepEqual(await load(), { 4: "again", 7: "again" });
  await ask(CMD.ce_history_remove_dialogs);
  assert.deepEqual(await load(), null);
});
