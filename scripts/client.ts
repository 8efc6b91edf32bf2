import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const shells = {
  chromium: ["--import", "./shell/register.mjs", "core/main.ts"],
  electron: ["node_modules/electron/cli.js", "release/app"],
};

// Electron takes the program as JavaScript.
if (process.env.ORVANE_SHELL === "electron") await import("./release.ts");

/** Starts the client in the shell that ORVANE_SHELL names; without it, in an installed Chromium. Its log goes to `log`. */
export function startClient(args: string[], env = process.env, log: "inherit" | "ignore" = "inherit"): ChildProcess {
  const shell = process.env.ORVANE_SHELL === "electron" ? shells.electron : shells.chromium;
  return spawn(process.execPath, [...shell, ...args], { cwd: root, env, stdio: ["ignore", log, "inherit"] });
}

/** The exit code. Whoever started the clients ends after them, also when it is told to end or its terminal is closed. */
export async function endOf(...clients: ChildProcess[]): Promise<number> {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      for (const client of clients) client.kill();
    });
  }
  const codes = await Promise.all(clients.map(async (client) => (await once(client, "exit"))[0]));
  return codes.find((code) => code !== 0) ?? 0;
}
