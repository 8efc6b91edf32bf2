// npm run demo [-- CLIENTS]
// opens the client with a chat server of its own to try it with, or several clients that can talk to each other.
// Nothing of it stays: server and profiles live in a folder that is removed in the end.
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readOrders } from "../demo/console.ts";
import { startOrganisation } from "../demo/organisation/start.ts";
import { endOf, startClient } from "./client.ts";

// Clients of one computer that has no network find each other over its loopback interface alone.
const switches = process.env.ORVANE_SWITCHES ?? "--allow-loopback-in-peer-connection";
const count = Number(process.argv[2] ?? 1);
const folder = mkdtempSync(join(tmpdir(), "orvane-demo-"));
const server = await startOrganisation({ port: 0, log: () => {} });
try {
  const clients = Array.from({ length: count }, (_, index) => {
    const home = join(folder, `${index + 1}`);
    mkdirSync(home);
    const env = {
      ...process.env,
      HOME: home,
      // On Windows the user's folders have names of their own.
      USERPROFILE: home,
      LOCALAPPDATA: home,
      // Each window would cover the one before.
      ORVANE_SWITCHES: index ? `${switches} --window-position=${index * 80},${index * 80}` : switches,
    };
    const run = (script: string, ...args: string[]) =>
      execFileSync(process.execPath, [join(import.meta.dirname, script), ...args], { env });
    run("addServer.ts", "127.0.0.1", `${server.port}`, "Demo");
    run("addPlugin.ts", ...["answers", "glossary"].map((name) => join(import.meta.dirname, "../plugins", name)));
    // Newcomers are to find the words below.
    return startClient([], env, process.env.ORVANE_LOG ? "inherit" : "ignore");
  });
  console.log("\n  Log in as ann, boris or olena; the password is the login.");
  if (process.stdin.isTTY) {
    console.log('  Type "help" to see what the server can be told to do.');
    readOrders(server);
  }
  // By then a newcomer has looked around.
  const question = "Who eats with us on Friday? Please answer, so that there is enough for everybody.";
  const timer = setTimeout(() => server.announce("ingrid", question), 5 * 60_000);
  process.exitCode = await endOf(...clients);
  clearTimeout(timer);
} finally {
  await server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
