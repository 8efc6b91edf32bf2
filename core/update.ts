import { dirname, join } from "node:path";
import { app, dialog, shell } from "electron";
import { CMD } from "./client/modules/cmd/cmd.ts";
import { RandomHash } from "./service/crypto.ts";
import { nextStartArguments } from "./service/host/program.ts";
import { installUpdate, removeLeftovers, type UpdatePaths } from "./service/installUpdate.ts";
import { LogFiles } from "./service/logFiles.ts";
import { immediately } from "./service/quorlConsole.ts";
import { jPackage, OVPathes } from "./service/records.ts";
import { getUpdateFilePath, versionToInt } from "./service/text.ts";
import { callRunningInstance, listenForStarts } from "./singleInstance.ts";

/**
 * Installs the update that the page has downloaded, in two starts of the program. The first replaces the code, the
 * second runs the new code and removes the leftovers. A normal start follows.
 */
export async function updateClient(profile: string, args = process.argv.slice(1)): Promise<void> {
  immediately("================= UPDATING ===========================");
  immediately("======================================================");
  // If the user starts the client again meanwhile, that start must neither run nor replace the code that is being
  // replaced.
  const pidPath = `${profile}/logs/pid`;
  if (await callRunningInstance(pidPath)) return app.quit();
  const listener = await listenForStarts(pidPath, RandomHash(20), () => {});
  // Treats ".asar" archives as plain files, so that they can be moved and deleted.
  process.noAsar = true;
  const paths: UpdatePaths = {
    resources: resourcesFolder(),
    archive: profile + getUpdateFilePath(),
    temp: `${profile}/updates/temp`,
  };
  const isSecondPhase = args.includes(CMD.afterCopyArg);
  if (isSecondPhase) immediately("Phase 2: clear after start");
  // The program's folder may be shared, so the new files must be readable for other users even if the umask forbids it.
  const mask = process.umask();
  process.umask(mask & ~0o055);
  const end = await (isSecondPhase ? removeLeftovers(paths) : installUpdate(paths));
  process.umask(mask);
  listener?.close();
  if (end === "clear") {
    const replaces = `${CMD.replaces}=${jPackage.version}`;
    app.relaunch({ args: [...args.filter((argument) => argument !== ""), CMD.afterCopyArg, replaces] });
  } else if (end === "start" || (await askToRestart(end.problem))) {
    const next = nextStartArguments(args, CMD.normalStart);
    // The server offers the update again at the next login. If the version hasn't changed, this switch lets the user
    // log in anyway.
    app.relaunch({ args: isSecondPhase && hasRaisedVersion(args) ? next : [...next, CMD.notUpdated] });
  }
  app.quit();
}

/**
 * Whether the update has raised the version. It hasn't if the package was old, or if Electron still runs the packed
 * code because Windows couldn't delete it while it was in use.
 */
function hasRaisedVersion(args: string[]): boolean {
  const replaced = args.find((argument) => argument.startsWith(`${CMD.replaces}=`))?.split("=")[1];
  return versionToInt(jPackage.version, true) > versionToInt(replaced, true);
}

function resourcesFolder(): string {
  const folder = dirname(app.getPath("exe"));
  return process.platform === "darwin" ? folder.replace("MacOS", "Resources") : join(folder, "resources");
}

async function askToRestart(detail: string): Promise<boolean> {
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
