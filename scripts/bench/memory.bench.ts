import { spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { startServer } from "../../demo/server.ts";
import { startClient, startHost } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import { close, openEmptyPage, temporaryFolder } from "./emptyPage.ts";
import type { Subject } from "./subject.ts";

const settling = 12_000;

export const subject: Subject = {
  name: "memory of host and page, idle after a login",
  against: "bare Node.js and an empty page",
  atMost: 1.45,
  async measure() {
    await using server = await startServer();
    using folder = temporaryFolder();
    const home = folder.path;
    {
      await using client = await startClient({ server, home });
      await client.page.getByRole("checkbox", { name: "Connect automatically" }).check();
      await logIn(client, "ann");
      await client.logged("stored password cleared");
      await client.quit();
    }
    // This one logs in by itself: whoever drives a page adds to its memory.
    await using client = await startHost({ home });
    await client.logged("OK, login by token");
    const bare = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
    const { browser } = await openEmptyPage(home);
    await wait(settling);
    const measured = memoryOf(client.pids.host) + memoryOfPages(client.pids.browser);
    const least = memoryOf(bare.pid) + memoryOfPages(browser.pid);
    bare.kill();
    await close(browser);
    return { measured, least, unit: "MB" };
  },
};

/** Megabytes of a process, as the system shows them. */
function memoryOf(pid = 0): number {
  const [, kilobytes] = /^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8")) ?? [];
  return Number(kilobytes) / 1024;
}

function memoryOfPages(browser = 0): number {
  const pages = descendants(browser).filter((pid) => read(pid, "cmdline").includes("--type=renderer"));
  return pages.reduce((sum, pid) => sum + memoryOf(pid), 0);
}

function descendants(parent: number): number[] {
  const processes = readdirSync("/proc").map(Number).filter(Boolean);
  const children = processes.filter((pid) => read(pid, "stat").split(") ").at(-1)?.split(" ")[1] === `${parent}`);
  return children.flatMap((child) => [child, ...descendants(child)]);
}

/** Processes come and go meanwhile. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return "";
  }
}
