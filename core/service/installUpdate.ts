import { existsSync } from "node:fs";
import { cp, readdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Archive } from "./archive.ts";
import { RandomHash } from "./crypto.ts";
import { move } from "./move.ts";
import { immediately, messageOf } from "./quorlConsole.ts";

export interface UpdatePaths {
  /** Electron's folder with the program's code. */
  resources: string;
  /** The downloaded package. */
  archive: string;
  /** The folder into which the package is extracted. */
  temp: string;
}

/** What to do next: start again to remove the leftovers, start normally, or show the problem to the user. */
export type UpdateResult = "clear" | "start" | { problem: string };

/** The names under which Electron looks for the program's code. Packed code takes precedence over the folder. */
const codeFolder = "app";
const packedCode = ["app.asar", "app.asar.unpacked"];

/**
 * Replaces the program's code with that of the package. The new code is moved into place by renaming its folder, so if
 * anything fails before, the old program still starts.
 */
export async function installUpdate(paths: UpdatePaths): Promise<UpdateResult> {
  const { archive, temp, resources } = paths;
  if (!existsSync(archive)) {
    immediately(`ZIP not found, skip unpacking: ${archive}`);
    return removeLeftovers(paths);
  }
  let zip: Archive;
  try {
    zip = await Archive.open(archive);
  } catch (failure) {
    immediately(`Open ZIP error: ${messageOf(failure)}`);
    return refuse(archive, `Update file is corrupted and deleted: ${archive}`);
  }
  const newCode = join(temp, codeFolder);
  try {
    immediately("Phase 1: updates unpacking");
    await remove(temp);
    await zip.extract(temp);
    if (!(await isProgram(newCode))) throw new Error("the package holds no program");
  } catch (failure) {
    return refuse(archive, `Update error restart app ${messageOf(failure)}`);
  } finally {
    zip.close();
  }
  try {
    await replaceCode(newCode, join(resources, codeFolder));
  } catch (failure) {
    immediately(`Update copy error: ${messageOf(failure)}`);
    return removeLeftovers(paths, true);
  }
  immediately("Update: files copied, restart for Phase 2");
  return "clear";
}

/** Removes the leftovers of the update and the old code. A normal start follows, even if something can't be removed. */
export async function removeLeftovers(
  { resources, archive, temp }: UpdatePaths,
  withArchive = false,
): Promise<"start"> {
  // Listed before the check below. If another user's update moves the code aside after this, its backup isn't in the
  // list, and that update can still restore it.
  const present = await readdir(resources).catch(() => []);
  const names = present.filter((name) => packedCode.includes(name) || leftover.test(name));
  // If the folder holds no working program, the packed code is the only one.
  const old = (await isProgram(join(resources, codeFolder))) ? names.map((name) => join(resources, name)) : [];
  const removals = old.map(async (path) => {
    immediately(`Removing ${path}`);
    await logResult(removeAtomically(path), `Removed ${path}`, `Error removing ${path}: `);
  });
  removals.push(logResult(remove(temp), "temp removed", "Error removing folder temp: "));
  if (withArchive) removals.push(logResult(remove(archive), `ZIP deleted: ${archive}`, "Error deleting ZIP: "));
  await Promise.all(removals);
  immediately("Clearing complete. Restart...");
  return "start";
}

/** Matches the temporary folders beside the code, such as "app.RANDOM.next". */
const leftover = /^app\.(.+\.)?(next|old)$/;
const temporaryPath = (code: string, kind: "next" | "old"): string => `${code}.${RandomHash(10)}.${kind}`;

/**
 * Copies the new code to a temporary folder first, because copying takes a while and may be interrupted. Several users
 * of a shared program folder may do this at the same time, so the folder has a random name.
 */
async function replaceCode(newCode: string, code: string): Promise<void> {
  const next = temporaryPath(code, "next");
  const old = temporaryPath(code, "old");
  try {
    await cp(newCode, next, { recursive: true });
    const isReplaced = existsSync(code);
    if (isReplaced) await move(code, old);
    await move(next, code).catch(async (failure) => {
      if (isReplaced) await move(old, code);
      throw failure;
    });
  } finally {
    await remove(next).catch(() => {});
  }
}

/** Whether Electron could start the code in this folder. */
async function isProgram(folder: string): Promise<boolean> {
  try {
    const { main } = JSON.parse(await readFile(join(folder, "package.json"), "utf8"));
    return typeof main === "string" && (await stat(join(folder, main))).isFile();
  } catch {
    return false;
  }
}

async function refuse(archive: string, problem: string): Promise<UpdateResult> {
  immediately(problem);
  await remove(archive).catch(() => {});
  return { problem };
}

/**
 * Renames the folder before deleting it. An update that is still copying into it then fails, instead of taking the
 * remaining half of a program for a whole one.
 */
async function removeAtomically(path: string): Promise<void> {
  const rest = temporaryPath(join(dirname(path), codeFolder), "old");
  await move(path, rest);
  await remove(rest);
}

const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true, maxRetries: 3 });

const logResult = (removal: Promise<void>, done: string, failed: string): Promise<void> =>
  removal.then(
    () => immediately(done),
    (failure) => immediately(failed + messageOf(failure)),
  );
