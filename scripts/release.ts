// npm run release
// Creates release/app, the program folder for Electron. TypeScript files are compiled one by one instead of bundled,
// because the program locates files by their relative paths. Installers have to be made with other tools.
import { execFileSync } from "node:child_process";
import { cpSync, globSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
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

const bundledFolders = ["core/client/source", "core/client/styles"].map((folder) => join(root, folder));
cpSync(join(root, "core"), join(app, "core"), {
  recursive: true,
  filter: (path) => extname(path) !== ".ts" && extname(path) !== ".map" && !bundledFolders.includes(path),
});

const { dependencies, name, version, buildNumber, description, type } = readJson("package.json");
const record = { name, version, buildNumber, description, type, main: "core/main.js", dependencies };
writeFileSync(join(app, "package.json"), `${JSON.stringify(record, null, 2)}\n`);
for (const [path, { dev }] of Object.entries<{ dev?: boolean }>(readJson("package-lock.json").packages)) {
  if (path && !dev) cpSync(join(root, path), join(app, path), { recursive: true });
}
writeFileSync(join(app, "licences.txt"), licencesOfBundled());
// The package of the MP3 encoder doesn't contain the text of its licence.
cpSync(join(root, "scripts/lgpl-3.0.txt"), join(app, "lgpl-3.0.txt"));
console.log(`${relative(root, app)}: Orvane ${version}.${buildNumber}; start it with: npx electron release/app`);

/** Returns the licences of the packages inside the scripts and styles. All others keep their own folder and licence. */
function licencesOfBundled(): string {
  const sources = globSync("core/client/build/*.map", { cwd: root }).flatMap<string>((map) => readJson(map).sources);
  const folders = sources.flatMap((source) => /node_modules\/(?:@[^/]+\/)?[^/]+/.exec(source) ?? []);
  return [...new Set([...folders, "node_modules/@mediapipe/selfie_segmentation"])]
    .sort()
    .map((folder) => {
      const { name, version, license } = readJson(join(folder, "package.json"));
      // Also finds those of what a package contains, such as fonts.
      const texts = readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && /licen[cs]e/i.test(entry.name))
        .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"));
      return [`${name} ${version} (${license})`, ...texts].join("\n\n");
    })
    .join(`\n${"-".repeat(80)}\n`);
}

function readJson(file: string) {
  return JSON.parse(readFileSync(join(root, file), "utf8"));
}
