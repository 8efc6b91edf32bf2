// npm run demo [-- CLIENTS]
// Starts a chat server for trials and one or more clients. Server and profiles use a temporary folder, which is removed
// at the end.
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readCommands } from "../demo/console.ts";
import { startOrganisation } from "../demo/organisation/start.ts";
import { startClient, waitForExit } from "./client.ts";

// Without a network, two clients on one computer can only reach each other over the loopback interface.
const switches = process.env.ORVANE_SWITCHES ?? "--allow-loopback-in-peer-connection";
const count = Number(process.argv[2] ?? 1);
const folder = mkdtempSync(join(tmpdir(), "orvane-demo-"));
const server = await startOrganisation({ port: 0, log: () => {} });
try {
  const clients = Array.from({ length: count }, (_, index) => {
    const home = join(folder, `${index + 1}`);
    // Something to send.
    cpSync(join(import.meta.dirname, "../demo/pictures"), join(home, "Pictures"), { recursive: true });
    const env = {
      ...process.env,
      HOME: home,
      // Windows uses these variables for the user's folders.
      USERPROFILE: home,
      LOCALAPPDATA: home,
      // Each window is moved a little, so that it doesn't cover the previous one.
      ORVANE_SWITCHES: index ? `${switches} --window-position=${index * 80},${index * 80}` : switches,
    };
    const runScript = (script: string, ...args: string[]) =>
      execFileSync(process.execPath, [join(import.meta.dirname, script), ...args], { env });
    runScript("addServer.ts", "127.0.0.1", `${server.port}`, "Demo");
    runScript("addPlugin.ts", ...["answers", "glossary"].map((name) => join(import.meta.dirname, "../plugins", name)));
    // Without the log, the instructions below stay visible.
    return startClient([], env, process.env.ORVANE_LOG ? "inherit" : "ignore");
  });
  console.log("\n  Log in as ann, boris or olena; the password is the login.");
  if (process.stdin.isTTY) {
    console.log('  Type "help" to see what the server can be told to do.');
    readCommands(server);
  }
  // Sent after five minutes, when new users have looked around.
  const question = "Who eats with us on Friday? Please answer, so that there is enough for everybody.";
  const timer = setTimeout(() => server.announce("ingrid", question), 5 * 60_000);
  process.exitCode = await waitForExit(...clients);
  clearTimeout(timer);
} finally {
  await server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
