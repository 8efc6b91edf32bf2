import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const shells = {
  chromium: [process.execPath, "--import", "./shell/register.mjs", "core/main.ts"],
  electron: ["electron", "."],
};

/** Starts the client in the shell that ORVANE_SHELL names; without it, in an installed Chromium. */
export function startClient(args: string[], home = process.env.HOME): ChildProcess {
  const [program = "", ...rest] = process.env.ORVANE_SHELL === "electron" ? shells.electron : shells.chromium;
  const env = { ...process.env, HOME: home };
  return spawn(program, [...rest, ...args], {
    cwd: root,
    env,
    stdio: ["ignore", "inherit", "inherit"],
    shell: process.platform === "win32",
  });
}

/** The exit code. Ctrl+C reaches the clients too; whoever started them waits until they have ended properly. */
export async function endOf(...clients: ChildProcess[]): Promise<number> {
  process.on("SIGINT", () => {});
  process.on("SIGTERM", () => clients.forEach((client) => void client.kill()));
  const codes = await Promise.all(clients.map(async (client) => (await once(client, "exit"))[0]));
  return codes.find((code) => code !== 0) ?? 0;
}
