import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import type { FtpEntry } from "../../core/client/modules/cmd/channelRecords.ts";
import type { HostCommand } from "../../core/client/modules/cmd/channels.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { loadClientSettings } from "../../core/service/host/clientSettings.ts";
import { ftpHandlers } from "../../core/service/host/ftpHandlers.ts";
import { runHostCommand } from "../../core/service/host/handlers.ts";
import type { Shell } from "../../core/service/host/program.ts";
import { DublicateToFile, logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { startServer } from "../../demo/server.ts";
import { HostClient } from "./hostClient.ts";
import { Mailbox } from "./mailbox.ts";

test("lists and downloads files of the server's file area", async (t) => {
  await using server = await startServer();
  const large = Buffer.alloc(40_000_000, "film");
  await server.putIntoFileArea(undefined, "/Plans/2027 план.txt", Buffer.from("a plan"));
  await server.putIntoFileArea(undefined, "/film.mp4", large);
  await server.putIntoFileArea("ann", "/own.txt", Buffer.from("hers"));

  const page = new HostClient(t);
  page.login({ UIN: "ann", Port: server.port });
  await page.next(CMD.sc_login);
  SetLogLevel(logLevel.L_Full);
  const log = join(page.folder, "test.log");
  DublicateToFile(log);
  t.after(() => SetLogLevel(logLevel.ERROR));

  const saved = join(mkdtempSync(join(page.folder, "saved-")), "file");
  const messages = new Mailbox();
  const shell = { dialog: { showSaveDialog: async () => ({ filePath: saved }) } } as unknown as Shell;
  const send = (code: string, data?: unknown): void => messages.put(code, data);
  const host = { settings: loadClientSettings(), servers: {}, send, setLanguage: () => {} };
  const webContents = new EventEmitter();
  const handlers = ftpHandlers(host, shell, { webContents } as unknown as BrowserWindow);
  /** Returns the answer, or the error code if the command is refused. */
  const ask = async (...message: HostCommand): Promise<unknown> => {
    const outcome = await runHostCommand(handlers, message, ({ code }) => `error ${code}`);
    return "refused" in outcome ? outcome.refused.code : outcome.answer;
  };
  const names = async (path: string): Promise<string[]> =>
    ((await ask(CMD.ce_ftp_list, path)) as FtpEntry[]).map(({ name, type }) => (type ? `${name}/` : name));
  const tokenFor = async (place: string): Promise<string> => {
    page.send(CMD.cs_create_token, place, "", "0");
    return (await page.next<{ Token: string }>(CMD.sc_token_created)).Token;
  };

  const [ann, boris] = [server.uin("ann"), server.uin("boris")];
  const used = await tokenFor(`ftp_public_token_${ann}`);

  await t.test("requires an unused token for the user's own area", async () => {
    assert.equal(await ask(CMD.ce_ftp_list, "/"), CMD.errHost.eFtpNotConnected);
    assert.equal(await ask(CMD.ce_ftp_login, `ftp_public_token_${ann}`, used), undefined);
    for (const [place, token] of [
      [`ftp_public_token_${ann}`, used],
      [`ftp_personal_token_${ann}`, await tokenFor(`ftp_public_token_${ann}`)],
      [`ftp_personal_token_${boris}`, await tokenFor(`ftp_personal_token_${boris}`)],
    ] as const) {
      assert.equal(await ask(CMD.ce_ftp_login, place, token), CMD.errHost.eFtpError);
    }
  });

  await t.test("lists folders and downloads a file", async () => {
    await ask(CMD.ce_ftp_login, `ftp_public_token_${ann}`, await tokenFor(`ftp_public_token_${ann}`));
    assert.deepEqual(await names("/"), ["Plans/", "film.mp4"]);
    assert.deepEqual(await names("/Plans"), ["2027 план.txt"]);
    assert.equal(await ask(CMD.ce_ftp_list, "/Nowhere"), CMD.errHost.eFtpError);
    await ask(CMD.ce_ftp_download, "/Plans/2027 план.txt", "2027 план.txt", 6);
    assert.equal(readFileSync(saved, "utf8"), "a plan");
    await messages.next(CMD.ec_file_download_complete);
  });

  await t.test("keeps the old file and the connection if a download is aborted", async () => {
    writeFileSync(saved, "mine");
    const download = ask(CMD.ce_ftp_download, "/film.mp4", "film.mp4", large.length);
    await messages.next(CMD.ec_file_download_start);
    await messages.next(CMD.ec_file_download_start);
    await ask(CMD.ce_ftp_abort);
    await download;
    await messages.next(CMD.ec_file_download_aborted);
    assert.equal(readFileSync(saved, "utf8"), "mine");
    assert.deepEqual(readdirSync(join(saved, "..")), ["file"]);
    assert.deepEqual(await names("/"), ["Plans/", "film.mp4"]);
    await ask(CMD.ce_ftp_download, "/film.mp4", "film.mp4", large.length);
    assert.ok(readFileSync(saved).equals(large));
  });

  await t.test("shows the user's personal area until they log out", async () => {
    await ask(CMD.ce_ftp_login, `ftp_personal_token_${ann}`, await tokenFor(`ftp_personal_token_${ann}`));
    assert.deepEqual(await names("/"), ["own.txt"]);
    // Logging out reloads the page.
    webContents.emit("did-navigate");
    assert.equal(await ask(CMD.ce_ftp_list, "/"), CMD.errHost.eFtpNotConnected);
  });

  assert.ok(readFileSync(log, "utf8").includes("PASS ###"));
  assert.ok(!readFileSync(log, "utf8").includes(used), "no token reaches the log");
});
