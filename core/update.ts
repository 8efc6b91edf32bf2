import { dirname, join } from "node:path";
import { app, dialog, shell } from "electron";
import { CMD } from "./client/modules/cmd/cmd.ts";
import { RandomHash } from "./service/crypto.ts";
import { nextStartArguments } from "./service/host/program.ts";
import { installUpdate, removeLeftovers, type UpdatePlaces } from "./service/installUpdate.ts";
import { LogFiles } from "./service/logFiles.ts";
import { immediately } from "./service/quorlConsole.ts";
import { jPackage, OVPathes } from "./service/records.ts";
import { getUpdateFilePath, versionToInt } from "./service/text.ts";
import { callRunningInstance, listenForStarts } from "./singleInstance.ts";

/**
 * Installs the update that the page has fetched, in two starts of the program: the first puts the new code into its place,
 * the second runs the new code and removes what is left of the old. Then comes an ordinary start.
 */
export async function updateClient(profile: string, args = process.argv.slice(1)): Promise<void> {
  immediately("================= UPDATING ===========================");
  immediately("======================================================");
  // Whoever is impatient and starts the client once more must neither run code that is just being replaced, nor replace it.
  const pidPath = `${profile}/logs/pid`;
  if (await callRunningInstance(pidPath)) return app.quit();
  const listener = await listenForStarts(pidPath, RandomHash(20), () => {});
  // Packed code is moved and removed here like any other file.
  process.noAsar = true;
  const places: UpdatePlaces = {
    resources: resourcesFolder(),
    archive: profile + getUpdateFilePath(),
    temp: `${profile}/updates/temp`,
  };
  const isSecondPhase = args.includes(CMD.afterCopyArg);
  if (isSecondPhase) immediately("Phase 2: clear after start");
  // Whoever keeps his own files from others leaves them the program, which they may start from the same folder.
  const mask = process.umask();
  process.umask(mask & ~0o055);
  const end = await (isSecondPhase ? removeLeftovers(places) : installUpdate(places));
  process.umask(mask);
  listener?.close();
  if (end === "clear") {
    const replaces = `${CMD.replaces}=${jPackage.version}`;
    app.relaunch({ args: [...args.filter((argument) => argument !== ""), CMD.afterCopyArg, replaces] });
  } else if (end === "start" || (await isToRestart(end.problem))) {
    const next = nextStartArguments(args, CMD.normalStart);
    // The server offers the same update at the next login. Whoever has no newer client by it has to get in without.
    app.relaunch({ args: isSecondPhase && isNewer(args) ? next : [...next, CMD.notUpdated] });
  }
  app.quit();
}

/** Not when the package held an old client, nor when the shell still starts the packed code: Windows removes none that runs. */
function isNewer(args: string[]): boolean {
  const replaced = args.find((argument) => argument.startsWith(`${CMD.replaces}=`))?.split("=")[1];
  return versionToInt(jPackage.version, true) > versionToInt(replaced, true);
}

/** On macOS the program lies in a bundle. */
function resourcesFolder(): string {
  const folder = dirname(app.getPath("exe"));
  return process.platform === "darwin" ? folder.replace("MacOS", "Resources") : join(folder, "resources");
}

async function isToRestart(detail: string): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: "warning",
    message: "Update error",
    detail,
    buttons: ["Cancel", "Relaunch", "Open logs"],
    defaultId: 0,
    cancelId: 0,
  });
  if (response === 1) immediately("Restarting...");
  if (response === 2) await shell.openPath(new LogFiles(OVPathes.History).folderOf(new Date()));
  return response === 1;
}
