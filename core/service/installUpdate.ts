import { existsSync } from "node:fs";
import { cp, readdir, readFile, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Archive } from "./archive.ts";
import { RandomHash } from "./crypto.ts";
import { move } from "./move.ts";
import { immediately, messageOf } from "./quorlConsole.ts";

/** Where an update finds what it needs. */
export interface UpdatePlaces {
  /** The shell's folder that holds the program's code. */
  resources: string;
  /** The package that was fetched. */
  archive: string;
  /** Where it is unpacked. */
  temp: string;
}

/** The next start either clears up after the update or is an ordinary one; a problem goes to the user first. */
export type UpdateEnd = "clear" | "start" | { problem: string };

/** The names under which the shell finds the code; the packed one comes before the folder. */
const codeFolder = "app";
const packedCode = ["app.asar", "app.asar.unpacked"];

/**
 * Puts the code of a package in the place of the present one. It is swapped in as a whole: whatever goes wrong before, the
 * program starts as it was.
 */
export async function installUpdate(places: UpdatePlaces): Promise<UpdateEnd> {
  const { archive, temp, resources } = places;
  if (!existsSync(archive)) {
    immediately(`ZIP not found, skip unpacking: ${archive}`);
    return removeLeftovers(places);
  }
  let zip: Archive;
  try {
    zip = await Archive.open(archive);
  } catch (failure) {
    immediately(`Open ZIP error: ${messageOf(failure)}`);
    return refuse(archive, `Update file is corrupted and deleted: ${archive}`);
  }
  const fresh = join(temp, codeFolder);
  try {
    immediately("Phase 1: updates unpacking");
    await remove(temp);
    await zip.extract(temp);
    if (!(await isProgram(fresh))) throw new Error("the package holds no program");
  } catch (failure) {
    return refuse(archive, `Update error restart app ${messageOf(failure)}`);
  } finally {
    zip.close();
  }
  try {
    await swapIn(fresh, join(resources, codeFolder));
  } catch (failure) {
    immediately(`Update copy error: ${messageOf(failure)}`);
    return removeLeftovers(places, true);
  }
  immediately("Update: files copied, restart for Phase 2");
  return "clear";
}

/** Removes what the update and the code before it have left. The next start is an ordinary one, whatever stays. */
export async function removeLeftovers(
  { resources, archive, temp }: UpdatePlaces,
  withArchive = false,
): Promise<"start"> {
  // Looked up first: what another user's update takes away after that is still there for him to put back.
  const present = await readdir(resources).catch(() => []);
  const names = present.filter((name) => packedCode.includes(name) || leftover.test(name));
  // Without a folder that starts, the packed code is the only program there is.
  const old = (await isProgram(join(resources, codeFolder))) ? names.map((name) => join(resources, name)) : [];
  const removals = old.map(async (path) => {
    immediately(`Removing ${path}`);
    await tell(removeAtOnce(path), `Removed ${path}`, `Error removing ${path}: `);
  });
  removals.push(tell(remove(temp), "temp removed", "Error removing folder temp: "));
  if (withArchive) removals.push(tell(remove(archive), `ZIP deleted: ${archive}`, "Error deleting ZIP: "));
  await Promise.all(removals);
  immediately("Clearing complete. Restart...");
  return "start";
}

/** What lies beside the code during an update. */
const leftover = /^app\.(.+\.)?(next|old)$/;
const beside = (code: string, kind: "next" | "old"): string => `${code}.${RandomHash(10)}.${kind}`;

/**
 * Copying takes a while and may end anywhere, so it is done beside the present code. Where people share the program's
 * folder, several of them may do that at the same time.
 */
async function swapIn(fresh: string, code: string): Promise<void> {
  const next = beside(code, "next");
  const old = beside(code, "old");
  try {
    await cp(fresh, next, { recursive: true });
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

/** Whether the shell could start what lies there. */
async function isProgram(folder: string): Promise<boolean> {
  try {
    const { main } = JSON.parse(await readFile(join(folder, "package.json"), "utf8"));
    return typeof main === "string" && (await stat(join(folder, main))).isFile();
  } catch {
    return false;
  }
}

async function refuse(archive: string, problem: string): Promise<UpdateEnd> {
  immediately(problem);
  await remove(archive).catch(() => {});
  return { problem };
}

/** Whoever is still copying into the folder has to notice that: half a program must never pass for a whole one. */
async function removeAtOnce(path: string): Promise<void> {
  const rest = beside(join(dirname(path), codeFolder), "old");
  await move(path, rest);
  await remove(rest);
}

const remove = (path: string): Promise<void> => rm(path, { recursive: true, force: true, maxRetries: 3 });

const tell = (removal: Promise<void>, done: string, failed: string): Promise<void> =>
  removal.then(
    () => immediately(done),
    (failure) => immediately(failed + messageOf(failure)),
  );
