import type { Stats } from "node:fs";
import { mkdirSync } from "node:fs";
import { access, mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { move } from "./move.ts";
import { error, info, logLevel, messageOf, reason } from "./quorlConsole.ts";
import { ExtractPath } from "./text.ts";

const largestText = 50_000_000;
/** So many files are looked up at once. All of a large folder would hold up everything else for seconds. */
const together = 100;

/**
 * The text of a file; nothing when it can't be read, which the log tells. In place of a file too large to show comes a
 * text that says so, in the form of a line of the chat logs.
 */
export async function LoadFile(path: string, charset: "utf8" | "win1251" = "utf8"): Promise<string | undefined> {
  try {
    const { size } = await stat(path);
    if (size > largestText) {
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

/** Replaces a file's whole content, so that a reader finds the old or the new one. Tells whether that went well. */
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

/** A folder as a user types it: "~/Files" and "Files" both lie in his home folder. */
export const typedFolder = (path: string): string =>
  isAbsolute(path) ? path : join(homedir(), path.replace(/^~(?=[\\/]|$)/, ""));

/**
 * Creates a folder with those above it, unless it is there. Node can do that by itself, but says of a disk that can only be
 * read that the folder is missing.
 */
export async function makeFolder(path: string): Promise<void> {
  const above = dirname(path);
  const isThere = await access(path).then(
    () => true,
    () => false,
  );
  if (isThere || above === path) return;
  await makeFolder(above);
  await mkdir(path).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code !== "EEXIST") throw failure;
  });
}

/** Creates the folder of a path that ends with "/" or names a file. Gives "./" when it can't be created. */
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
 * Everything below a folder, each folder directly followed by its content, in the form that the given function makes of
 * an entry's name, status and folder (which ends with "/"). What can't be read is left out, and a link to a folder is not
 * followed: it may lead back.
 */
export async function FileWalker<Item>(
  folder: string,
  makeItem: (name: string, status: Stats, folder: string) => Item,
): Promise<Item[]> {
  const items: Item[] = [];
  const walk = async (place: string): Promise<void> => {
    const entries = await readdir(place, { withFileTypes: true }).catch(() => []);
    while (entries.length) {
      const some = entries.splice(0, together);
      const found = await Promise.all(some.map(({ name }) => stat(`${place}/${name}`).catch(() => undefined)));
      for (const [index, entry] of some.entries()) {
        const status = found[index];
        if (!status || (entry.isSymbolicLink() && status.isDirectory())) continue;
        items.push(makeItem(entry.name, status, `${place}/`));
        if (status.isDirectory()) await walk(`${place}/${entry.name}`);
      }
    }
  };
  await walk(folder);
  return items;
}
