// Makes sure that Chromium is installed for the client's window. Installs it with apt-get if that works without a
// password, and otherwise prints what to do.
import { spawnSync } from "node:child_process";
import { findChromium } from "../shell/chromium.ts";

const succeeds = (command: string, args: string[], stdio: "ignore" | "inherit" = "inherit") =>
  spawnSync(command, args, { stdio, env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } }).status === 0;

if (!findChromium()) {
  if (process.env.ORVANE_CHROMIUM) {
    console.error(`ORVANE_CHROMIUM names ${process.env.ORVANE_CHROMIUM}, which does not exist.`);
    process.exit(1);
  }
  installWithApt();
}
if (!findChromium()) {
  console.error(
    "No Chromium found. Install Chromium or Google Chrome (Debian: sudo apt-get install chromium), " +
      "or set ORVANE_CHROMIUM to the browser's program file, then run this again.",
  );
  process.exit(1);
}

function installWithApt(): void {
  if (process.platform !== "linux" || !succeeds("apt-get", ["--version"], "ignore")) return;
  const sudo = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  const apt = (...args: string[]) => {
    const [command = "", ...rest] = [...sudo, "apt-get", ...args];
    return succeeds(command, rest);
  };
  if (sudo.length && !succeeds("sudo", ["-n", "true"], "ignore")) return;
  console.log("Installing Chromium with apt-get ...");
  // If the update fails, the existing package lists may still be good enough.
  apt("update");
  apt("install", "-y", "chromium");
}
