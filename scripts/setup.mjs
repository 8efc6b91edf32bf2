// Makes a fresh clone ready: packages, a Chromium, the build. Whatever is there already is left as it is, so a second
// run needs no network. Then it runs the command that it is given:
//   node scripts/setup.mjs node scripts/start.ts
// For a command it looks for the browser, and builds, only when something has changed since it did so.
// This script alone has to run on the system's own, possibly older, Node.js; all others run on the one that it installs.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
process.env.PATH = join(root, "node_modules", ".bin") + delimiter + process.env.PATH;

if (Number(process.versions.node.split(".")[0]) < 20) {
  fail(`Orvane needs Node.js 20 or newer to set itself up; this is ${process.version}. See https://nodejs.org`);
}
if (!packagesAreCurrent()) {
  const how = existsSync(join(root, "node_modules")) ? "install" : "ci";
  console.log(`Installing packages from the internet (npm ${how}) ...`);
  run("npm", [how, "--no-audit", "--no-fund", "--loglevel=error"], "Packages are missing; npm says why above.");
}
const [command, ...args] = process.argv.slice(2);
const madeOf = join(root, "node_modules/.orvane-build");
if (!command || !isBuilt()) {
  run("node", ["scripts/browser.ts"], "There is no browser to show the client in; see above.");
  // What is changed while it builds counts as new.
  const sources = stateOfFiles(false);
  run("node", ["scripts/build.ts"], "The build failed; see above.");
  writeFileSync(madeOf, sources + stateOfFiles(true));
}
if (command) process.exit(spawn(command, args));

/** True when node_modules holds what the lock file asks for; packages for other systems may be missing. */
function packagesAreCurrent() {
  try {
    const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
    const present = JSON.parse(readFileSync(join(root, "node_modules/.package-lock.json"), "utf8")).packages;
    return Object.entries(wanted).every(([path, { version, optional }]) => {
      return path === "" || (path in present ? present[path].version === version : optional);
    });
  } catch {
    return false;
  }
}

/** Whether the build lies there as it was made, and everything that it was made of, too. */
function isBuilt() {
  return existsSync(madeOf) && readFileSync(madeOf, "utf8") === stateOfFiles(false) + stateOfFiles(true);
}

/**
 * Another text after each change of a file that was built, or else of one that the build may read. Whoever puts an older file
 * back can give it its old time and size, but not its old time of change.
 */
function stateOfFiles(wasBuilt) {
  const state = createHash("sha256");
  for (const file of ["package-lock.json", "tsconfig.json", ...["core", "shell", "scripts"].flatMap(filesIn)]) {
    if (/\.(?:png|jpg)$/.test(file) || /^core\/(?:client\/build\/|ovprofile)/.test(file) !== wasBuilt) continue;
    const status = statSync(root + file, { throwIfNoEntry: false });
    state.update(`${file} ${status?.size} ${status?.mtimeMs} ${status?.ctimeMs}\n`);
  }
  return state.digest("hex");
}

function filesIn(folder) {
  const entries = readdirSync(root + folder, { withFileTypes: true });
  return entries.flatMap((entry) => {
    const path = `${folder}/${entry.name}`;
    return entry.isDirectory() ? filesIn(path) : path;
  });
}

function run(command, args, complaint) {
  if (spawn(command, args) !== 0) fail(complaint);
}

function spawn(command, args) {
  // Windows finds npm by its shell alone, for which a name with a blank in it is two.
  const shell = process.platform === "win32";
  const words = shell ? args.map((argument) => `"${argument}"`) : args;
  const { status } = spawnSync(command, words, { cwd: root, stdio: "inherit", shell });
  return status ?? 1;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
