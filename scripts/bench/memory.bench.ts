import { spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import { startServer } from "../../demo/server.ts";
import { startClient, startHost } from "../../test/e2e/fixtures/client.ts";
import { logIn } from "../../test/e2e/fixtures/session.ts";
import type { Benchmark } from "./benchmark.ts";
import { close, openEmptyPage, temporaryFolder } from "./emptyPage.ts";

const settlingMs = 12_000;

export const benchmark: Benchmark = {
  name: "memory of host and page, idle after a login",
  against: "bare Node.js and an empty page",
  limit: 1.45,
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
    // This client logs in automatically, because controlling the page from outside would use additional memory.
    await using client = await startHost({ home });
    await client.logged("OK, login by token");
    const bare = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
    const { browser } = await openEmptyPage(home);
    await wait(settlingMs);
    const measured = memoryOf(client.pids.host) + memoryOfPages(client.pids.browser);
    const baseline = memoryOf(bare.pid) + memoryOfPages(browser.pid);
    bare.kill();
    await close(browser);
    return { measured, baseline, unit: "MB" };
  },
};

/** Resident memory of a process in megabytes. */
function memoryOf(pid = 0): number {
  const [, kilobytes] = /^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, "utf8")) ?? [];
  return Number(kilobytes) / 1024;
}

function memoryOfPages(browser = 0): number {
  const pages = descendants(browser).filter((pid) => readProcFile(pid, "cmdline").includes("--type=renderer"));
  return pages.reduce((sum, pid) => sum + memoryOf(pid), 0);
}

function descendants(parent: number): number[] {
  const processes = readdirSync("/proc").map(Number).filter(Boolean);
  const children = processes.filter(
    (pid) => readProcFile(pid, "stat").split(") ").at(-1)?.split(" ")[1] === `${parent}`,
  );
  return children.flatMap((child) => [child, ...descendants(child)]);
}

/** Returns an empty text if the process has ended. */
function readProcFile(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, "utf8");
  } catch {
    return "";
  }
}
