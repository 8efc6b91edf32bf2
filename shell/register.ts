// node --import ./shell/register.ts core/main.ts
// runs the client without Electron: `import … from "electron"` is answered by the files of this folder.
import { readFileSync } from "node:fs";
import { createRequire, enableCompileCache, registerHooks } from "node:module";

const { version } = JSON.parse(readFileSync(createRequire(import.meta.url).resolve("electron/package.json"), "utf8"));
// The client asks for the version of its shell; this one follows the types that it is written against.
Object.defineProperty(process.versions, "electron", { value: version });

enableCompileCache();
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === "electron"
      ? { url: new URL("./electron.ts", import.meta.url).href, shortCircuit: true }
      : next(specifier, context),
});
