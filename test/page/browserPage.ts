// Page modules that need a document, in a real browser with the client's look, but without host and login:
//
//   const page = await openPage("messagesPage.ts");   // a module beside the test; what it puts on globalThis is for evaluate
//
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after } from "node:test";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { findChromium } from "../../shell/chromium.ts";

const client = join(import.meta.dirname, "../../core/client");

export async function openPage(module: string): Promise<Page> {
  const folder = mkdtempSync(join(tmpdir(), "orvane-page-"));
  const browser = await chromium.launch({
    ...(findChromium() && { executablePath: findChromium() as string }),
    args: ["--no-sandbox", "--allow-file-access-from-files"],
  });
  after(async () => {
    await browser.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const entryPoints = [join(import.meta.dirname, module)];
  await build({ entryPoints, bundle: true, format: "esm", outfile: join(folder, "page.js"), logLevel: "error" });
  const script = pathToFileURL(join(folder, "page.js"));
  const look = "build/main.css";
  writeFileSync(
    join(folder, "page.html"),
    `<!doctype html><meta charset="utf-8"><base href="${pathToFileURL(client)}/">
    <link rel="stylesheet" href="${look}"><body class="light"><script type="module" src="${script}"></script>`,
  );
  const page = await browser.newPage({ viewport: { width: 900, height: 600 }, timezoneId: "UTC" });
  page.setDefaultTimeout(60_000);
  await page.goto(String(pathToFileURL(join(folder, "page.html"))));
  return page;
}
