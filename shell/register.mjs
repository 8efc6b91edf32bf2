// node --import ./shell/register.mjs core/main.ts
// runs the client without Electron: `import … from "electron"` is answered by the files of this folder.
// Plain JavaScript, so that TypeScript's own loader is needed for changed files only: all others come from the cache.
import { readFileSync } from "node:fs";
import { createRequire, enableCompileCache, flushCompileCache, registerHooks } from "node:module";

const { version } = JSON.parse(readFileSync(createRequire(import.meta.url).resolve("electron/package.json"), "utf8"));
// The client asks for the version of its shell; this one follows the types that it is written against.
Object.defineProperty(process.versions, "electron", { value: version });
// As Electron says of a program that runs from its sources. The client of a test counts as an installed one.
process.defaultApp = process.send === undefined;

enableCompileCache();
// Node.js itself writes the cache at the end, which a killed client never reaches.
setTimeout(flushCompileCache, 2000).unref();
const shell = new URL("./electron.ts", import.meta.url).href;
registerHooks({
  resolve(specifier, context, next) {
    if (specifier === "electron") return { url: shell, shortCircuit: true };
    // The client's own imports name their file. Searching for each would take longer than loading it.
    if (context.parentURL && specifier.endsWith(".ts")) {
      return { url: new URL(specifier, context.parentURL).href, shortCircuit: true };
    }
    return next(specifier, context);
  },
});
