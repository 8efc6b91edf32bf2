/**
 * Turns names and paths from senders, links and the server into safe ones for this disk: they never lead out of their
 * folder, and can be created on every system.
 */
import { lstat } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { makeFolder } from "../files.ts";
import { ExtractFileName } from "../text.ts";

/** Separators, and characters that Windows doesn't allow in names, because files get copied there. */
const forbidden = /[<>:|?*"\\/]+/g;
/** Control characters. Those that change the writing direction can make "exe.fdp" look like "pdf.exe". */
const invisible = /[\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu;
const device = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

/** File systems allow 255 bytes. The rest is for additions such as " (12)" and ".tmp". */
const maxNameBytes = 240;

/**
 * Returns a valid name for one file or folder, or `instead` if nothing is left of it. Invalid characters become "_",
 * separators too: for the last part of a path, cut off the folders first.
 */
export function sanitizeFileName(sent: string, instead = "_"): string {
  const name = sent.toWellFormed().replace(invisible, "").replace(forbidden, "_").trimStart();
  let end = name.length;
  while (" .".includes(name.charAt(end - 1)) && end) end--;
  if (!end) return instead;
  const isDevice = device.test(name.split(".", 1)[0] ?? "");
  return truncateName((isDevice ? "_" : "") + name.slice(0, end));
}

/** Returns the name of the file that a link leads to. */
export function nameInLink(url: string, instead?: string): string {
  const name = ExtractFileName(url.replace(/[?#].*$/s, ""));
  try {
    return sanitizeFileName(decodeURIComponent(name), instead);
  } catch {
    return sanitizeFileName(name, instead);
  }
}

/** Keeps the extension, which decides what program opens the file. */
function truncateName(name: string): string {
  if (Buffer.byteLength(name) <= maxNameBytes) return name;
  const ending = /\.[^.]{1,20}$/.exec(name)?.[0] ?? "";
  let room = maxNameBytes - Buffer.byteLength(ending);
  let stem = "";
  for (const character of name) {
    room -= Buffer.byteLength(character);
    if (room < 0) break;
    stem += character;
  }
  return stem.trimEnd() + ending;
}

/**
 * Resolves a relative path inside a folder. Returns undefined if it leads elsewhere: an absolute path, or one with a
 * drive or "..".
 */
export function placeInside(folder: string, sent: string): string | undefined {
  if (sent === "") return resolve(folder);
  const parts = sent.split(/[\\/]/);
  if (/^[a-z]:/i.test(sent) || parts.some((part) => ["", ".", ".."].includes(part.trim()))) return undefined;
  return resolve(folder, ...parts.map((part) => sanitizeFileName(part)));
}

/** Creates a folder and its parents inside `root`. Throws if one of them is a link, which could lead anywhere. */
export async function makeFolderInside(root: string, folder: string): Promise<void> {
  const relativePath = relative(root, folder);
  if (isAbsolute(relativePath) || relativePath.split(sep)[0] === "..")
    throw new Error(`${folder} lies outside ${root}`);
  await makeFolder(root);
  let current = resolve(root);
  for (const part of relativePath ? relativePath.split(sep) : []) {
    current = resolve(current, part);
    await makeFolder(current);
    if (!(await lstat(current)).isDirectory()) throw new Error(`${current} is in the way of a folder`);
  }
}
