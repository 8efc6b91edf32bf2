import type { Stats } from "node:fs";
import { mkdirSync } from "node:fs";
import { access, mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { move } from "./move.ts";
import { error, info, logLevel, messageOf, reason } from "./quorlConsole.ts";
import { ExtractPath } from "./text.ts";

const maxTextBytes = 50_000_000;
/**
 * How many files are looked up in parallel. Looking up a whole large folder at once would block the host for seconds.
 */
const maxParallel = 100;

/**
 * Returns the text of a file, or undefined if it can't be read, which is logged. For a file that is too large to show,
 * returns a message in the format of a chat log line.
 */
export async function LoadFile(path: string, charset: "utf8" | "win1251" = "utf8"): Promise<string | undefined> {
  try {
    const { size } = await stat(path);
    if (size > maxTextBytes) {
      error(`Log file ${path} too large: ${size}`);
      return `FFFF|Log file ${path} is too large for view, size: ${size} bite|||`;
    }
    const text = new TextDecoder(charset === "utf8" ? "utf-8" : "windows-1251").decode(await readFile(path));
    info(`Loaded file: "${path}"`, logLevel.L_Full);
    return text;
  } catch (failure) {
    error(`Failed Load ${path}\n${reason(failure)}`, true);
    return undefined;
  }
}

/** Replaces a file atomically. Returns whether that succeeded. */
export async function WriteFile(path: string, data: string | Uint8Array): Promise<boolean> {
  try {
    await writeFile(`${path}.tmp`, data);
    await move(`${path}.tmp`, path);
    return true;
  } catch (failure) {
    error(`Service.WriteFile ${reason(failure)}`);
    await rm(`${path}.tmp`, { force: true }).catch(() => {});
    return false;
  }
}

/** Resolves a folder that the user has typed. Relative paths and "~" refer to the home folder. */
export const typedFolder = (path: string): string =>
  isAbsolute(path) ? path : join(homedir(), path.replace(/^~(?=[\\/]|$)/, ""));

/**
 * Creates a folder and its missing parents. Node's `recursive` option would report a read-only disk as a missing
 * folder.
 */
export async function makeFolder(path: string): Promise<void> {
  const parent = dirname(path);
  const exists = await access(path).then(
    () => true,
    () => false,
  );
  if (exists || parent === path) return;
  await makeFolder(parent);
  await mkdir(path).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code !== "EEXIST") throw failure;
  });
}

/**
 * Creates the folder of a path that ends with "/" or names a file. Returns the folder, or "./" if it can't be created.
 */
export function checkDir(path: string): string {
  const folder = ExtractPath(path);
  try {
    mkdirSync(folder || "/", { recursive: true });
    return folder;
  } catch (failure) {
    error(`Path not found: ${folder} (${messageOf(failure)})`);
    return "./";
  }
}

/**
 * Lists everything below a folder, each folder directly followed by its content. `makeItem` gets an entry's name, its
 * status and its folder, which ends with "/". Skips unreadable entries and links to folders, which could form a loop.
 */
export async function FileWalker<Item>(
  folder: string,
  makeItem: (name: string, status: Stats, folder: string) => Item,
): Promise<Item[]> {
  const items: Item[] = [];
  const walk = async (path: string): Promise<void> => {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    while (entries.length) {
      const some = entries.splice(0, maxParallel);
      const found = await Promise.all(some.map(({ name }) => stat(`${path}/${name}`).catch(() => undefined)));
      for (const [index, entry] of some.entries()) {
        const status = found[index];
        if (!status || (entry.isSymbolicLink() && status.isDirectory())) continue;
        items.push(makeItem(entry.name, status, `${path}/`));
        if (status.isDirectory()) await walk(`${path}/${entry.name}`);
      }
    }
  };
  await walk(folder);
  return items;
}
