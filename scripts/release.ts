// npm run release
// makes the program folder that Electron runs: release/app, with JavaScript in place of each TypeScript file, since the
// program finds its files by their place in the tree. The rest is for a packager.
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { extname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const app = join(root, "release/app");
rmSync(app, { recursive: true, force: true });
mkdirSync(app, { recursive: true });

for (const [program, ...args] of [
  ["node", "scripts/build.ts", "--clean"],
  ["tsc", "-p", "tsconfig.release.json"],
] as const) {
  execFileSync(program, args, { cwd: root, stdio: "inherit", shell: process.platform === "win32" });
}

const builtIntoThePage = ["core/client/source", "core/client/styles"].map((folder) => join(root, folder));
cpSync(join(root, "core"), join(app, "core"), {
  recursive: true,
  filter: (path) => extname(path) !== ".ts" && extname(path) !== ".map" && !builtIntoThePage.includes(path),
});

const { dependencies, name, version, buildNumber, description, type } = readJson("package.json");
const record = { name, version, buildNumber, description, type, main: "core/main.js", dependencies };
writeFileSync(join(app, "package.json"), `${JSON.stringify(record, null, 2)}\n`);
for (const [path, { dev }] of Object.entries<{ dev?: boolean }>(readJson("package-lock.json").packages)) {
  if (path && !dev) cpSync(join(root, path), join(app, path), { recursive: true });
}
console.log(`${relative(root, app)}: Orvane ${version}.${buildNumber}; start it with: npx electron release/app`);

function readJson(file: string) {
  return JSON.parse(readFileSync(join(root, file), "utf8"));
}
