/**
 * Names and paths that come from others (senders of files, links, the server) and become places on this disk. Whatever
 * they hold, they stay in the folder that they are meant for, and can be created on every system.
 */
import { lstat } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { makeFolder } from "../files.ts";
import { ExtractFileName } from "../text.ts";

/** Separators and what Windows keeps for itself, which copies of a file meet sooner or later. */
const forbidden = /[<>:|?*"\\/]+/g;
/** Marks that change the direction of writing can make "exe.fdp" look like "pdf.exe". */
const invisible = /[\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu;
const device = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])$/i;

/** File systems take 255 bytes; the rest is for " (12)" and ".tmp". */
const longestName = 240;

/**
 * A name for one file or folder. What can't stand in it becomes "_"; when nothing is left, `instead` takes its place.
 * A path is no name: cut its folders off first, unless they are meant to stay readable in it.
 */
export function sanitizeFileName(sent: string, instead = "_"): string {
  const name = sent.toWellFormed().replace(invisible, "").replace(forbidden, "_").trimStart();
  let end = name.length;
  while (" .".includes(name.charAt(end - 1)) && end) end--;
  if (!end) return instead;
  const isDevice = device.test(name.split(".", 1)[0] ?? "");
  return shortened((isDevice ? "_" : "") + name.slice(0, end));
}

/** The name of the file that a link leads to. */
export function nameInLink(url: string, instead?: string): string {
  const name = ExtractFileName(url.replace(/[?#].*$/s, ""));
  try {
    return sanitizeFileName(decodeURIComponent(name), instead);
  } catch {
    return sanitizeFileName(name, instead);
  }
}

/** Keeps the ending: it tells what the file is opened with. */
function shortened(name: string): string {
  if (Buffer.byteLength(name) <= longestName) return name;
  const ending = /\.[^.]{1,20}$/.exec(name)?.[0] ?? "";
  let room = longestName - Buffer.byteLength(ending);
  let stem = "";
  for (const character of name) {
    room -= Buffer.byteLength(character);
    if (room < 0) break;
    stem += character;
  }
  return stem.trimEnd() + ending;
}

/**
 * The place below a folder that a relative path names; the empty path names the folder itself. Nothing for a path that
 * leads elsewhere: an absolute one, one with a drive, or one with ".." in it.
 */
export function placeInside(folder: string, sent: string): string | undefined {
  if (sent === "") return resolve(folder);
  const parts = sent.split(/[\\/]/);
  if (/^[a-z]:/i.test(sent) || parts.some((part) => ["", ".", ".."].includes(part.trim()))) return undefined;
  return resolve(folder, ...parts.map((part) => sanitizeFileName(part)));
}

/**
 * Creates a folder below another one, with those between. Refuses when a link lies on the way: it could lead anywhere.
 */
export async function makeFolderInside(root: string, folder: string): Promise<void> {
  const way = relative(root, folder);
  if (isAbsolute(way) || way.split(sep)[0] === "..") throw new Error(`${folder} lies outside ${root}`);
  await makeFolder(root);
  let place = resolve(root);
  for (const part of way ? way.split(sep) : []) {
    place = resolve(place, part);
    await makeFolder(place);
    if (!(await lstat(place)).isDirectory()) throw new Error(`${place} is in the way of a folder`);
  }
}
