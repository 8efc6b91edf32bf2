// Builds what the window loads into core/client/build/:
//   bundle.js           the page's first script, from core/client/bundle.ts: an ES module with all that the start needs
//   NAME-HASH.js        what the page loads later, by `import(...)`
//   main.css            the look, from core/client/styles/main.css, with the text and icon fonts beside it
//   theme.css           the look of the widget kit, which comes with that: core/client/source/ui/widgetKit.ts
//   NAME.worker.js      each core/client/**/NAME.worker.ts: new Worker("build/NAME.worker.js")
//   preload.js          core/preload.ts: the bridge between page and host
//   picture.js          core/picture.ts: the window of a single picture
//   viewgeo.js, map.css the map, a page of its own: core/client/viewgeo.html
//   selfie/             the model that finds the person in a camera picture
//   shell.js            shell/page/main.ts: what the page needs where Electron is not installed
// and the template of new profiles (profileTemplate.ts).
// `--watch` builds again after each change; `--clean` leaves nothing of earlier builds.
import { globSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { type BuildOptions, type BuildResult, context, type OutputFile, type Plugin } from "esbuild";
import "./profileTemplate.ts";

const started = Date.now();
const root = fileURLToPath(new URL("..", import.meta.url));
const client = join(root, "core/client");
const outdir = join(client, "build");

const common: BuildOptions = {
  absWorkingDir: root,
  outdir,
  bundle: true,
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
  metafile: true,
};

const firstScript = join(client, "bundle.ts");
const page: BuildOptions = {
  ...common,
  entryPoints: { bundle: firstScript },
  format: "esm",
  splitting: true,
  plugins: [withoutUsageStatistics(), lateScripts(), writeChanges(firstInOneFile)],
};
const others: BuildOptions = {
  ...common,
  entryPoints: {
    main: "core/client/styles/main.css",
    theme: "@vaadin/aura/aura.css",
    preload: "core/preload.ts",
    picture: "core/picture.ts",
    viewgeo: "core/client/viewgeo.ts",
    map: "core/client/styles/map.css",
    shell: "shell/page/main.ts",
    ...Object.fromEntries(
      globSync("**/*.worker.ts", { cwd: client }).map((file) => [basename(file, ".ts"), join(client, file)]),
    ),
  },
  format: "iife",
  plugins: [unpackedIcons(), writeChanges()],
};

const lastBuilt = (await stat(join(outdir, "bundle.js")).catch(() => undefined))?.mtimeMs ?? 0;
await copyModel();
const builders = await Promise.all([context(page), context(others)]);
if (process.argv.includes("--watch")) {
  for (const builder of builders) await builder.watch();
} else {
  const builds = await Promise.allSettled(builders.map((builder) => builder.rebuild()));
  if (builds.some(({ status }) => status === "rejected")) process.exitCode = 1;
  for (const builder of builders) await builder.dispose();
  await removeOldScripts();
}

/** The model is loaded at run time, as it was published. */
async function copyModel(): Promise<void> {
  const source = join(root, "node_modules/@mediapipe/selfie_segmentation");
  const files = /^selfie_segmentation(\.js|\.binarypb|_landscape\.tflite|_solution_simd_wasm_bin\..+)$/;
  for (const name of (await readdir(source)).filter((name) => files.test(name))) {
    await replace(join(outdir, "selfie", name), await readFile(join(source, name)));
  }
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

/** The first picture of the client waits for the icons, and the browser takes much longer to unpack them than to read them. */
function unpackedIcons(): Plugin {
  return {
    name: "unpacked icons",
    setup(build) {
      build.onLoad({ filter: /fontawesome-webfont\.woff2$/ }, async ({ path }) => ({
        contents: await readFile(path.replace(/woff2$/, "ttf")),
        loader: "file",
      }));
    },
  };
}

/** The browser keeps a script with a single character beyond Latin-1, say in a pattern, in twice the memory. */
function inOneByte(script: string): string {
  return script.replace(/[^\0-\xff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
}

/**
 * A script that is loaded late comes after the first one, and all but two also after the units of the session. Since it
 * says so here, each of these stays in one file, instead of being cut into all the parts that it shares with others.
 */
function lateScripts(): Plugin {
  const sessionUnits = join(client, "source/sessionUnits.ts");
  const beforeLogin = [sessionUnits, join(client, "source/ui/widgetKit.ts")];
  return {
    name: "late scripts",
    setup(build) {
      build.onResolve({ filter: /^\./ }, ({ kind, path, resolveDir }) => {
        if (kind !== "dynamic-import") return;
        // The file gets the name of its folder.
        return { path: resolve(resolveDir, path).replace(/\Windex\.ts$/, ""), namespace: "late" };
      });
      build.onLoad({ filter: /./, namespace: "late" }, ({ path }) => {
        const script = path.endsWith(".ts") ? path : join(path, "index.ts");
        const before = beforeLogin.includes(script) ? [firstScript] : [firstScript, sessionUnits];
        const lines = [
          ...before.map((file) => `import ${JSON.stringify(file)};`),
          `export * from ${JSON.stringify(script)};`,
        ];
        return { contents: lines.join("\n"), resolveDir: root };
      });
    },
  };
}

/**
 * What the late scripts share with the first one would lie beside it, in a file with a changing name: that is all of it, so
 * it takes its place.
 */
function firstInOneFile({ outputFiles = [], metafile }: BuildResult): OutputFile[] {
  const { imports = [], inputs = {} } = metafile?.outputs["core/client/build/bundle.js"] ?? {};
  const [shared] = imports;
  if (!shared) return outputFiles;
  if (imports.length > 1 || Object.keys(inputs).length) throw new Error("The first script is in several files.");
  const renamed = (text: string) => text.replaceAll(basename(shared.path), "bundle.js");
  return outputFiles
    .filter(({ path }) => !basename(path).startsWith("bundle.js"))
    .map((file) => ({ ...file, path: renamed(file.path), text: renamed(file.text) }));
}

function writeChanges(filesOf = ({ outputFiles = [] }: BuildResult) => outputFiles): Plugin {
  return {
    name: "write changes",
    setup(build) {
      build.onEnd(async (result) => {
        if (result.errors.length) return;
        for (const { path, text, contents: built } of filesOf(result)) {
          await replace(path, path.endsWith(".js") ? Buffer.from(inOneByte(text)) : built);
        }
      });
    },
  };
}

/** Writes a file only when its content changed, and in one step: a client may be starting from it meanwhile. */
async function replace(path: string, contents: Uint8Array): Promise<void> {
  const present = await readFile(path).catch(() => undefined);
  if (present?.equals(contents)) {
    // It is still in use: see removeOldScripts.
    await utimes(path, new Date(), new Date());
    return;
  }
  await mkdir(dirname(path), { recursive: true });
  await writeFile(`${path}.${process.pid}.tmp`, contents);
  await rename(`${path}.${process.pid}.tmp`, path);
}

/** A client that runs meanwhile may still load what the last build has left, for an hour from now. */
async function removeOldScripts(): Promise<void> {
  const isClean = process.argv.includes("--clean");
  const oldest = started - (isClean ? 0 : 3_600_000);
  for (const name of await readdir(outdir)) {
    if (!/-[0-9A-Z]{8}\.js/.test(name)) continue;
    const path = join(outdir, name);
    // Another build may be at work here.
    const file = await stat(path).catch(() => undefined);
    if (!file || file.mtimeMs >= oldest) continue;
    const wasInUse = file.mtimeMs > lastBuilt - 60_000;
    if (wasInUse && !isClean) await utimes(path, new Date(), new Date());
    else await rm(path, { force: true });
  }
}
