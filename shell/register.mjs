// Runs the client without Electron: node --import ./shell/register.mjs core/main.ts
// Imports of "electron" are resolved to this folder. This file is plain JavaScript, so that the TypeScript loader is
// only needed for changed files: all others come from the compile cache.
import { readFileSync } from "node:fs";
import { createRequire, enableCompileCache, flushCompileCache, registerHooks } from "node:module";

const { version } = JSON.parse(readFileSync(createRequire(import.meta.url).resolve("electron/package.json"), "utf8"));
// The client reads the version of its shell. This one implements the installed version of Electron's types.
Object.defineProperty(process.versions, "electron", { value: version });
// Electron sets this for programs that run from source. In tests, the client counts as installed.
process.defaultApp = process.send === undefined;

enableCompileCache();
// Node.js writes the cache when it exits, which a killed client never does.
setTimeout(flushCompileCache, 2000).unref();
const shell = new URL("./electron.ts", import.meta.url).href;
registerHooks({
  resolve(specifier, context, next) {
    if (specifier === "electron") return { url: shell, shortCircuit: true };
    // The client's own imports contain the exact file name. Searching for each file and its format would take longer than
    // loading it.
    if (context.parentURL && specifier.endsWith(".ts")) {
      const { href: url } = new URL(specifier, context.parentURL);
      return { url, format: "module-typescript", shortCircuit: true };
    }
    return next(specifier, context);
  },
});
