import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const shells = {
  chromium: ["--import", "./shell/register.mjs", "core/main.ts"],
  electron: ["node_modules/electron/cli.js", "release/app"],
};

if (process.env.ORVANE_SHELL === "electron") {
  // Electron needs the program as JavaScript.
  await import("./release.ts");
  // Downloads Electron on first use. Otherwise each client would do so, without showing it.
  await import("electron");
}

/**
 * Starts the client in an installed Chromium, or in Electron if ORVANE_SHELL says so. `log` says where its log goes.
 */
export function startClient(args: string[], env = process.env, log: "inherit" | "ignore" = "inherit"): ChildProcess {
  const shell = process.env.ORVANE_SHELL === "electron" ? shells.electron : shells.chromium;
  return spawn(process.execPath, [...shell, ...args], { cwd: root, env, stdio: ["ignore", log, "inherit"] });
}

/** Waits until all clients have ended, and returns the exit code. Signals to end are passed on to the clients. */
export async function waitForExit(...clients: ChildProcess[]): Promise<number> {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      // On Windows, the console sends the signal to the clients as well, and `kill` would end them before they quit.
      if (process.platform !== "win32") for (const client of clients) client.kill();
    });
  }
  const codes = await Promise.all(clients.map(async (client) => (await once(client, "exit"))[0]));
  return codes.find((code) => code !== 0) ?? 0;
}
