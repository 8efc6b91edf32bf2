// node scripts/setup.mjs [COMMAND [ARGUMENT...]]
// Prepares a fresh clone: installs packages and Chromium, and builds the page. Skips what is already done, so later
// runs need no network. Then runs the command, if there is one; in this case it only looks for the browser and builds
// if files have changed.
// This script must also run on older versions of Node.js. All others use the version that it installs.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import fs, { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
process.env.PATH = join(root, "node_modules", ".bin") + delimiter + process.env.PATH;

if (Number(process.versions.node.split(".")[0]) < 20) {
  fail(`Orvane needs Node.js 20 or newer to set itself up; this is ${process.version}. See https://nodejs.org`);
}
if (!packagesAreCurrent()) {
  const npmCommand = existsSync(join(root, "node_modules")) ? "install" : "ci";
  console.log(`Installing packages from the internet (npm ${npmCommand}) ...`);
  if (spawn("npm", [npmCommand, "--no-audit", "--no-fund", "--loglevel=error"]) !== 0) {
    fail(`Packages are missing; npm says why above.${diskSpaceHint()}`);
  }
}
const [command, ...args] = process.argv.slice(2);
const buildStateFile = join(root, "node_modules/.orvane-build");
if (!command || !isBuilt()) {
  run("node", ["scripts/browser.ts"], "There is no browser to show the client in; see above.");
  // Taken before the build, so that files changed during the build count as new.
  const sources = stateOfFiles(false);
  run("node", ["scripts/build.ts"], "The build failed; see above.");
  writeFileSync(buildStateFile, sources + stateOfFiles(true));
}
if (command) process.exit(spawn(command, args));

/** Whether node_modules matches the lock file. Optional packages for other systems may be missing. */
function packagesAreCurrent() {
  try {
    const locked = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
    const installed = JSON.parse(readFileSync(join(root, "node_modules/.package-lock.json"), "utf8")).packages;
    return Object.entries(locked).every(([path, { version, optional }]) => {
      return path === "" || (path in installed ? installed[path].version === version : optional);
    });
  } catch {
    return false;
  }
}

/**
 * Returns a sentence for the user if there is little space left. npm doesn't name a full disk: it reports a truncated
 * file, and deletes what it has installed.
 */
function diskSpaceHint() {
  // A named import would stop this script on versions of Node.js without this function.
  const { bavail, bsize } = fs.statfsSync(root);
  const free = Math.floor((bavail * bsize) / 1e6);
  return free < 1000 ? ` The disk may be full: ${free} MB are free, and the packages need up to 1000 MB.` : "";
}

/** Whether neither the build nor its sources have changed since the last build. */
function isBuilt() {
  return (
    existsSync(buildStateFile) && readFileSync(buildStateFile, "utf8") === stateOfFiles(false) + stateOfFiles(true)
  );
}

/**
 * Returns a hash of the state of all built files, or of all possible sources. Includes the ctime, because restoring an
 * older file can also restore its size and mtime.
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

function run(command, args, errorMessage) {
  if (spawn(command, args) !== 0) fail(errorMessage);
}

function spawn(command, args) {
  // On Windows, npm can only be started through the shell, which requires quotes around arguments with spaces.
  const shell = process.platform === "win32";
  const words = shell ? args.map((argument) => `"${argument}"`) : args;
  const { status } = spawnSync(command, words, { cwd: root, stdio: "inherit", shell });
  return status ?? 1;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
