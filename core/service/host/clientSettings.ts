import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import type { ClientSettings, WindowSettings } from "../../client/modules/cmd/channelRecords.ts";
import { defaultWebServices } from "../../client/modules/cmd/webServices.ts";
import { DbWork, type SystemRow } from "../DbWork.ts";
import { typedFolder } from "../files.ts";
import { hostState } from "../hostState.ts";
import { getProfilePath } from "../Profile.ts";
import { error, log, messageOf, reason } from "../quorlConsole.ts";
import { HOME_DIR, OVServer } from "../records.ts";
import { StringToObj } from "../text.ts";

/** Reads the stored settings. Uses defaults for those that are damaged or can't be read. */
export function loadClientSettings(): ClientSettings {
  const { pwd: _, srvpwd: __, ...row } = readRow();
  const settings: ClientSettings = {
    ...row,
    client_settings: parseSettings(row.client_settings),
    ClientVersion: OVServer.ClientVersion,
    webPath: { ...defaultWebServices },
    hardware_id: hostState.myHWND,
    download_folder: "",
    profile_folder: getProfilePath().replaceAll("\\", "/"),
  };
  const chosen = [settings.client_settings.SendFilesInputFilesDir, row.download_folder];
  // Earlier versions stored the unfilled template ("%s") if they couldn't determine the folder.
  const folder =
    chosen.find((path) => typeof path === "string" && path && !path.includes("%s")) ?? homedir() + HOME_DIR;
  settings.download_folder = typedFolder(folder).replaceAll("\\", "/");
  settings.client_settings.SendFilesInputFilesDir = settings.download_folder;
  createDownloadFolder(settings.download_folder);
  return settings;
}

/**
 * Returns how the window opens: as set by the user if the login is automatic, otherwise normally, so that they can log
 * in.
 */
export function startMode(): "hidden" | "maximized" | "normal" {
  const { autoconnect, client_settings, pwd } = readRow();
  const logsIn = autoconnect && (pwd || hasToken());
  const mode = logsIn ? Number(parseSettings(client_settings).GeneralMainWindow) : 0;
  return mode === 1 ? "hidden" : mode === 2 ? "maximized" : "normal";
}

/** Whether there is a stored login token, which replaces the password. */
export function hasToken(): boolean {
  try {
    return DbWork.do.reconnectToken.get().length > 0;
  } catch (failure) {
    error(`(token) can't read reconnect_token, falling back to password: ${messageOf(failure)}`);
    return false;
  }
}

function readRow(): Partial<SystemRow> {
  try {
    return DbWork.do.system.getAllSettings() ?? {};
  } catch (failure) {
    error(reason(failure));
    return {};
  }
}

function parseSettings(text: string | null | undefined): WindowSettings {
  const settings = StringToObj(text || "{}");
  if (!settings) error("The stored client settings are damaged; the defaults take their place");
  return settings ?? {};
}

/** Creates the folder if necessary and stores it in the settings. Errors are only logged. */
export function createDownloadFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true });
    DbWork.do.system.downloadFolder.set(folder);
    log(`Set default folder: ${folder}`);
  } catch (failure) {
    error(`The download folder "${folder}" can't be prepared: ${reason(failure)}`);
  }
}
