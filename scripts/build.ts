// Builds what the window loads into core/client/build/:
//   bundle.js           the page, from core/client/bundle.ts: one classic script, to be loaded at the end of <body>
//   main.css            the look, from core/client/styles/main.css, with the text and icon fonts beside it
//   NAME.worker.js      each core/client/**/NAME.worker.ts: new Worker("build/NAME.worker.js")
//   preload.js          core/preload.ts: the bridge between page and host
//   shell.js            shell/page/main.ts: what the page needs where Electron is not installed
// and, when it is missing, the template of new profiles (profileTemplate.ts).
// `--watch` builds again after each change.
import { existsSync, globSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { type BuildOptions, context, type Plugin } from "esbuild";
import "./profileTemplate.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const client = join(root, "core/client");

const workers = globSync("**/*.worker.ts", { cwd: client });
const entries = {
  bundle: "core/client/bundle.ts",
  main: "core/client/styles/main.css",
  preload: "core/preload.ts",
  shell: "shell/page/main.ts",
  ...Object.fromEntries(workers.map((file) => [basename(file, ".ts"), join("core/client", file)])),
};
const options: BuildOptions = {
  absWorkingDir: root,
  entryPoints: Object.fromEntries(Object.entries(entries).filter(([, source]) => existsSync(join(root, source)))),
  outdir: "core/client/build",
  bundle: true,
  format: "iife",
  target: "chrome140",
  sourcemap: "linked",
  legalComments: "linked",
  minifySyntax: true,
  minifyWhitespace: true,
  loader: { ".woff2": "file", ".woff": "empty", ".ttf": "empty", ".eot": "empty", ".svg": "empty" },
  assetNames: "fonts/[name]-[hash]",
  // Pictures that the styles name lie beside the page, not in the build.
  external: ["electron", "*.png", "*.jpg"],
  logLevel: "info",
  write: false,
  plugins: [withoutUsageStatistics(), writeChanges()],
};

const builder = await context(options);
if (process.argv.includes("--watch")) {
  await builder.watch();
} else {
  await builder.rebuild().catch(() => {
    process.exitCode = 1;
  });
  await builder.dispose();
}

/** The widget kit reports its use to its maker; a client for closed networks sends nothing. */
function withoutUsageStatistics(): Plugin {
  return {
    name: "no usage statistics",
    setup(build) {
      build.onResolve({ filter: /^@vaadin\/vaadin-usage-statistics/ }, ({ path }) => ({ path, namespace: "empty" }));
      build.onLoad({ filter: /.*/, namespace: "empty" }, () => ({ contents: "export function usageStatistics() {}" }));
    },
  };
}

/** The browser keeps a script with a single character beyond Latin-1, say in a pattern, in twice the memory. */
function inOneByte(script: string): string {
  return script.replace(/[^\0-\xff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
}

/** Replaces only files whose content changed, each in one step: a client may be starting from them meanwhile. */
function writeChanges(): Plugin {
  return {
    name: "write changes",
    setup(build) {
      build.onEnd(async ({ outputFiles = [], errors }) => {
        if (errors.length) return;
        for (const { path, text, contents: built } of outputFiles) {
          const contents = path.endsWith(".js") ? Buffer.from(inOneByte(text)) : built;
          const present = await readFile(path).catch(() => undefined);
          if (present?.equals(contents)) continue;
          await mkdir(dirname(path), { recursive: true });
          await writeFile(`${path}.${process.pid}.tmp`, contents);
          await rename(`${path}.${process.pid}.tmp`, path);
        }
      });
    },
  };
}
