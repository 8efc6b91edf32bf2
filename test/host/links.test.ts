import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, test } from "node:test";
import { pathToFileURL } from "node:url";
import { defaultWebServices } from "../../core/client/modules/cmd/webServices.ts";
import { routeOf } from "../../core/service/host/linkRoutes.ts";
import { handleRedirect } from "../../core/service/host/links.ts";
import { OVServer } from "../../core/service/records.ts";

const before = { ...OVServer };
const here = { ipNode: "10.0.0.1", hosts: ["chat.firm", "10.0.0.1"], PortNode: 8080, HTTPS: false };
beforeEach(() => Object.assign(OVServer, here));
afterEach(() => Object.assign(OVServer, { ipNode: undefined, hosts: undefined, ...before }));

const route = (link: string, platform = "linux"): string => {
  const found = routeOf(link, { webPath: defaultWebServices, uin: 7, platform });
  return "target" in found ? `${found.to} ${found.target}` : found.to;
};

test("opens each link in the right place, and never runs a program", () => {
  const server = "http://10.0.0.1:8080";
  const hash = "a".repeat(40);
  const links: Record<string, string> = {
    "https://example.org/a?b#c": "outside https://example.org/a?b#c",
    "mailto:ann@firm": "outside mailto:ann@firm",
    "e1c://base": "foreign e1c://base",
    "darwin://cam": "outside x-apple.systempreferences:com.apple.preference.security?Privacy_Camera",
    "darwin://other": "nowhere",

    // Programs on this computer or on the network
    "file:///etc/passwd": "nowhere",
    "file://host/share/x.exe": "nowhere",
    "FILE:/x": "nowhere",
    "C:\\x.exe": "nowhere",
    "/usr/bin/x": "nowhere",
    "javascript:alert(1)": "nowhere",

    // Pages of the server, whichever port the link contains
    "http://10.0.0.1/kanban/task?id=1": `kanban ${server}/kanban/task?id=1`,
    // The server's address as colleagues in another office use it
    "http://Chat.firm:8080/kanban/#project=1": `kanban ${server}/kanban/#project=1`,
    "http://chat.firm/prices.pdf": "outside http://chat.firm/prices.pdf",
    [`${server}/forum/topic`]: `forum ${server}/forum/topic`,
    [`${server}/files/${hash}/plan.PNG?sid=1`]: `picture ${server}/files/${hash}/plan.PNG?sid=1`,
    [`${server}/files/${hash}/nofile.gif`]: `outside ${server}/files/${hash}/nofile.gif`,
    [`${server}/files/${hash}/page.html`]: "nowhere",
    [`${server}/files/public/page.html`]: `outside ${server}/files/public/page.html`,
    [`${server}/files/${hash}/loadimg.gif`]: "nowhere",
    // Another host whose address begins like the server's
    "http://10.0.0.15/kanban/x": "outside http://10.0.0.15/kanban/x",

    "ftp://public": "fileArea ftp_public_token_7",
    "ftp://personal_7/": "fileArea ftp_personal_token_7",
    "ftp://personal_12/": "fileArea ftp_user_folder_read_only_token_12_7",
    "FTP://host/dir": "ftp FTP://host/dir",
    "local://srv/share/doc.txt": "folder smb://srv/share/",
    "folder:/home/ann/%D0%B7%D0%B2%D1%96%D1%82 10%/a.txt": "folder /home/ann/звіт 10%/",
    "folder:\\\\srv\\share\\doc.txt": "folder smb://srv/share/",
    "folder:file:///home/ann/x.exe/a": "nowhere",
    "folder:file://%/home/ann/x.exe/a": "nowhere",
  };
  for (const [link, expected] of Object.entries(links)) assert.equal(route(link), expected, link);
  assert.equal(route("local://srv/share/doc.txt", "win32"), "folder \\\\srv\\share\\");
  assert.equal(route("local://srv/share/x.exe/a", "win32"), "folder \\\\srv\\share\\x.exe\\");
  assert.equal(route("folder:C:\\plans\\x.exe", "win32"), "folder C:\\plans\\");

  // Before the first connection, no link belongs to the server.
  Object.assign(OVServer, { ipNode: "", hosts: undefined });
  assert.equal(route("http://10.0.0.1/kanban/x"), "outside http://10.0.0.1/kanban/x");
});

test("runs no program or app that a link to a folder names by a detour", async (t) => {
  const home = mkdtempSync(join(tmpdir(), "orvane-links-"));
  t.after(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, "x.app"));
  symlinkSync("x.app", join(home, "plans"));
  symlinkSync("/", join(home, "x.app/top"));
  const { platform } = process;
  Object.defineProperty(process, "platform", { value: "darwin" });
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));

  const opened = (path: string) =>
    new Promise((resolve) => {
      const shell = {
        showItemInFolder: (item: string) => resolve(`shown: ${item}`),
        openExternal: async (address: string) => resolve(address),
      };
      const host = { settings: { webPath: defaultWebServices }, send: (...error: unknown[]) => resolve(error) };
      const context = { host, shell: { shell }, uin: () => 7 } as unknown as Parameters<typeof handleRedirect>[0];
      handleRedirect(context)(`folder:${home}/${path}`);
    });
  for (const folder of ["x.app", "x.app/.", "x.app/top/..", "plans"])
    assert.equal(await opened(`${folder}%5Ca`), `shown: ${join(home, folder)}`);
  assert.equal(await opened("a"), pathToFileURL(`${home}/`).href);
  // The system finds a folder behind the symbolic link, but the address leads to a program.
  for (const folder of ["other/x.exe", "other/plans"]) mkdirSync(join(home, folder), { recursive: true });
  symlinkSync("other/plans", join(home, "link"));
  writeFileSync(join(home, "x.exe"), "");
  assert.ok(Array.isArray(await opened("link/../x.exe/a")));
});
