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

/** Reads the stored settings. Whatever of them is damaged or can't be read is replaced by its default. */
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
  // Earlier versions stored the folder's pattern when they failed to fill it in.
  const folder =
    chosen.find((path) => typeof path === "string" && path && !path.includes("%s")) ?? homedir() + HOME_DIR;
  settings.download_folder = typedFolder(folder).replaceAll("\\", "/");
  settings.client_settings.SendFilesInputFilesDir = settings.download_folder;
  createDownloadFolder(settings.download_folder);
  return settings;
}

/** How the window opens: for an automatic login, as the user has set it. Who has to type his password needs to see it. */
export function startMode(): "hidden" | "maximized" | "normal" {
  const { autoconnect, client_settings, pwd } = readRow();
  const logsIn = autoconnect && (pwd || hasToken());
  const mode = logsIn ? Number(parseSettings(client_settings).GeneralMainWindow) : 0;
  return mode === 1 ? "hidden" : mode === 2 ? "maximized" : "normal";
}

/** Whether a login by token is kept, which takes the place of a password. */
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

/** Makes sure that the folder is there, and remembers it. A failure is logged. */
export function createDownloadFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true });
    DbWork.do.system.downloadFolder.set(folder);
    log(`Set default folder: ${folder}`);
  } catch (failure) {
    error(`The download folder "${folder}" can't be prepared: ${reason(failure)}`);
  }
}
