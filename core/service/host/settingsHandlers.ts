import type { AutoconnectRecord, WindowSettings } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { Decrypt, Encrypt } from "../crypto.ts";
import { atomic, DbWork } from "../DbWork.ts";
import { typedFolder } from "../files.ts";
import { error, info, log, reason } from "../quorlConsole.ts";
import { keys, OVServer } from "../records.ts";
import * as tokenStore from "../session/tokenStore.ts";
import { convertToEntities } from "../session/wireLine.ts";
import { StringToObj } from "../text.ts";
import { hasToken } from "./clientSettings.ts";
import type { HostContext, HostHandlers } from "./handlers.ts";

/** Commands for the client's settings, its language and the remembered login. */
export function settingsHandlers({ settings, setLanguage }: HostContext, changed = () => {}) {
  return {
    [CMD.ce_set_language]: (language) => setLanguage(language),

    [CMD.ce_get_client_settings]: () => settings,

    [CMD.ce_set_client_settings]: (sent) => {
      const record = StringToObj(sent);
      if (!record) throw new Error("The page sent settings that are no record");
      const text = convertToEntities(JSON.stringify(record));
      const merged: WindowSettings = Object.assign(settings.client_settings, record);
      settings.settings_crc32 = merged.CRC32;
      const before = settings.download_folder;
      const folder = typedFolder(merged.SendFilesInputFilesDir || before);
      settings.download_folder = folder.replaceAll("\\", "/");
      merged.SendFilesInputFilesDir = settings.download_folder;
      log("Save settings");
      atomic(() => {
        DbWork.do.system.setClientSettings(text);
        DbWork.do.system.downloadFolder.set(settings.download_folder);
        DbWork.do.system.setSettingsCRC32(settings.settings_crc32);
        if (settings.download_folder !== before) DbWork.do.userPath.forgetDefaultFolders(before);
      });
      changed();
    },

    [CMD.ce_save_autoconnect_server]: (password, remember, serverPassword, uin, login) => {
      const { system, reconnectToken } = DbWork.do;
      const forget = password === "" && remember === false;
      if (forget) tokenStore.cancel();
      atomic(() => {
        if (forget) {
          reconnectToken.dropAll();
          system.clearPwd();
        } else if (password !== tokenStore.getSentinel()) {
          const [pwd, srvpwd] = [password, serverPassword].map((text) => Encrypt(keys.StoredPasswordKey, text || ""));
          system.savePwd(pwd!, srvpwd!, OVServer.ServerID, uin);
        }
        system.saveAutoconnect(remember, uin, login);
      });
      settings.uin = uin;
    },

    [CMD.ce_load_autoconnect_server]: () => {
      try {
        return loadLogin();
      } catch (failure) {
        // The page shows nothing until it has this record.
        error(reason(failure));
        return noLogin;
      }
    },
  } satisfies HostHandlers;
}

const noLogin: AutoconnectRecord = { pwd: "", autoconnect: 0, srvpwd: "", uin: "", nick: "" };

function loadLogin(): AutoconnectRecord {
  const stored = DbWork.do.system.loadPrvPwd();
  if (!stored) return noLogin;
  const { autoconnect = 0, uin = "", nick = "" } = stored;
  const srvpwd = openPassword(stored.srvpwd) ?? "";
  if (hasToken()) return { pwd: tokenStore.getSentinel(), autoconnect, srvpwd, uin, nick };
  const pwd = openPassword(stored.pwd);
  if (pwd !== undefined) return { pwd, autoconnect, srvpwd, uin, nick };
  info("(token) no token and no stored password - autoconnect disabled, login form expected");
  return { pwd: "", autoconnect: 0, srvpwd, uin, nick };
}

/** Returns a stored password, which may be empty, or undefined if there is none or it can't be decrypted. */
function openPassword(stored: string | null): string | undefined {
  if (!stored) return undefined;
  try {
    return Decrypt(keys.StoredPasswordKey, stored);
  } catch {
    error("A stored password is damaged or was stored with another key; it has to be typed again");
    return undefined;
  }
}
