// Builds the files that the window loads, into core/client/build/:
//   bundle.js           the page's first script, from core/client/bundle.ts: an ES module with everything for the start
//   NAME-HASH.js        scripts that the page loads lazily with `import(...)`
//   main.css            the styles, from core/client/styles/main.css, with text and icon fonts
//   theme.css           the styles of the widget library, loaded with it by core/client/source/ui/widgetKit.ts
//   NAME.worker.js      workers, from core/client/**/NAME.worker.ts: new Worker("build/NAME.worker.js")
//   preload.js          core/preload.ts: the bridge between page and host
//   picture.js          core/picture.ts: the window of a single picture
//   viewgeo.js, map.css the map, a separate page: core/client/viewgeo.html
//   selfie/             the model that detects people in camera pictures
//   shell.js            shell/page/main.ts: replaces what Electron provides if the client runs without it
// Also creates the template of new profiles (profileTemplate.ts).
// `--watch` rebuilds after each change; `--clean` removes all files of earlier builds.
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
  // Images used by the styles aren't copied into the build.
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
  plugins: [withoutUsageStatistics(), lazyScripts(), writeChanges(restoreFirstScript)],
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
  plugins: [uncompressedIcons(), writeChanges()],
};

const lastBuildTime = (await stat(join(outdir, "bundle.js")).catch(() => undefined))?.mtimeMs ?? 0;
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

/** Copies the model unchanged, because it is loaded at run time. */
async function copyModel(): Promise<void> {
  const source = join(root, "node_modules/@mediapipe/selfie_segmentation");
  const files = /^selfie_segmentation(\.js|\.binarypb|_landscape\.tflite|_solution_simd_wasm_bin\..+)$/;
  for (const name of (await readdir(source)).filter((name) => files.test(name))) {
    await writeIfChanged(join(outdir, "selfie", name), await readFile(join(source, name)));
  }
}

/** Removes the usage statistics that the widget library would send to its vendor. */
function withoutUsageStatistics(): Plugin {
  return {
    name: "no usage statistics",
    setup(build) {
      build.onResolve({ filter: /^@vaadin\/vaadin-usage-statistics/ }, ({ path }) => ({ path, namespace: "empty" }));
      build.onLoad({ filter: /.*/, namespace: "empty" }, () => ({ contents: "export function usageStatistics() {}" }));
    },
  };
}

/** Uses the uncompressed icon font. The first paint waits for it, and decompressing takes much longer than reading. */
function uncompressedIcons(): Plugin {
  return {
    name: "uncompressed icons",
    setup(build) {
      build.onLoad({ filter: /fontawesome-webfont\.woff2$/ }, async ({ path }) => ({
        contents: await readFile(path.replace(/woff2$/, "ttf")),
        loader: "file",
      }));
    },
  };
}

/**
 * Escapes characters beyond Latin-1. A single one of them would double the memory that the browser uses for the script.
 */
function escapeNonLatin1(script: string): string {
  return script.replace(/[^\0-\xff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
}

/**
 * Lets each lazily loaded script import the scripts that are always loaded before it. esbuild then knows that their
 * code is present, and writes one file per lazy script instead of many shared chunks.
 */
function lazyScripts(): Plugin {
  const sessionUnits = join(client, "source/sessionUnits.ts");
  const beforeLogin = [sessionUnits, join(client, "source/ui/widgetKit.ts")];
  return {
    name: "lazy scripts",
    setup(build) {
      build.onResolve({ filter: /^\./ }, ({ kind, path, resolveDir }) => {
        if (kind !== "dynamic-import") return;
        // Names the output after the folder.
        return { path: resolve(resolveDir, path).replace(/\Windex\.ts$/, ""), namespace: "lazy" };
      });
      build.onLoad({ filter: /./, namespace: "lazy" }, ({ path }) => {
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
 * Since the lazy scripts import the first one, esbuild moves all of its code into a shared chunk with a hash in its
 * name. This turns that chunk back into bundle.js.
 */
function restoreFirstScript({ outputFiles = [], metafile }: BuildResult): OutputFile[] {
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
          await writeIfChanged(path, path.endsWith(".js") ? Buffer.from(escapeNonLatin1(text)) : built);
        }
      });
    },
  };
}

/** Writes changed files only, and atomically, because a client may be starting at the same time. */
async function writeIfChanged(path: string, contents: Uint8Array): Promise<void> {
  const present = await readFile(path).catch(() => undefined);
  if (present?.equals(contents)) {
    // The new time tells `removeOldScripts` that the file is still in use.
    await utimes(path, new Date(), new Date());
    return;
  }
  await mkdir(dirname(path), { recursive: true });
  await writeFile(`${path}.${process.pid}.tmp`, contents);
  await rename(`${path}.${process.pid}.tmp`, path);
}

/**
 * Removes scripts of earlier builds. Those of the last build stay for an hour, because a running client may still load
 * them.
 */
async function removeOldScripts(): Promise<void> {
  const isClean = process.argv.includes("--clean");
  const keepSince = started - (isClean ? 0 : 3_600_000);
  for (const name of await readdir(outdir)) {
    if (!/-[0-9A-Z]{8}\.js/.test(name)) continue;
    const path = join(outdir, name);
    // Another build may have removed the file meanwhile.
    const file = await stat(path).catch(() => undefined);
    if (!file || file.mtimeMs >= keepSince) continue;
    const wasInLastBuild = file.mtimeMs > lastBuildTime - 60_000;
    if (wasInLastBuild && !isClean) await utimes(path, new Date(), new Date());
    else await rm(path, { force: true });
  }
}
