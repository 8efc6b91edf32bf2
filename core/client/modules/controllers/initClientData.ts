/**
 * Joins the page to the desktop host: what the page asks for while it starts, and the events through which its units
 * use the host.
 */
import { keyCodes } from "../../source/service/keyCodes.ts";
import { ovConst } from "../../source/service/ovConst.ts";
import { endResultWait, isAwaiting } from "../../source/ui/keyboardFocus.ts";
import type { ClientInformation } from "../cmd/channelRecords.ts";
import type { HostAnswer } from "../cmd/channels.ts";
import { CMD } from "../cmd/cmd.ts";
import { askHost, tellHost } from "../ovtools/other/askHost.ts";
import { bootFinished, bootReached } from "../ovtools/other/bootProgress.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import type { OvStatistics } from "../ovtools/other/ovStatistics.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";
import { applySettings } from "./applySettings.ts";
import { CtrlServersManager } from "./ctrlServersManager.ts";
import { logOut, quitProgram } from "./endSession.ts";
import { loadHostSettings } from "./hostSettings.ts";
import { windowTitle } from "./windowTitle.ts";

declare module "../ovtools/other/ovComponents.ts" {
  interface RootMembers {
    UNIT: { ctrlServersManager: CtrlServersManager };
    /** What the client last told a server about itself; null until the host was asked. */
    clientSysInfo: (ClientInformation & { serverHWID: string }) | null;
  }
  interface PageEvents {
    /** The session's own keys work, and closing the window only hides it. */
    enableGlobalHotKeys(): void;
    disableGlobalHotKeys(): void;
    /** Remembers the server that the user works with; without an id, the one that is remembered already. */
    saveCurrentServerID(id?: number | string | null): void;
    saveClientSettings(): void;
    /** Asks first when the user wants to be asked, unless told otherwise. */
    quitFromProgram(withoutAsking?: boolean): void;
    getSystemInfo(callback?: (facts: ClientInformation) => void): void;
    setClientTitle(): void;
    logoutUser(): void;
  }
}

interface ClientData {
  /** Gets everything for the first screen, and shows it. Runs whenever the texts of a language have been loaded. */
  prepareActions(lang: string): Promise<void>;
}

export function initClientData(root: RootScope, statistics?: OvStatistics): ClientData {
  const servers = new CtrlServersManager(root);
  root.UNIT = { ctrlServersManager: servers };
  root.clientSysInfo = null;
  root.$broadcast("prepareHost");

  root.$on("enableGlobalHotKeys", () => {
    // Once for all sessions: bound anew after a lost connection, Esc would hide the program and not what lies over it.
    if (!root.hotKeyDispatcher.isRegistered("SYSTEM_EVENTS")) {
      root.hotKeyDispatcher.addPreset("SYSTEM_EVENTS", systemKeys, document);
    }
    tellHost(CMD.ce_hide_or_close_by_x, false);
  });
  root.$on("disableGlobalHotKeys", () => tellHost(CMD.ce_hide_or_close_by_x, true));
  root.$on("saveCurrentServerID", (_, [id = ovConst.ClientSettings.ServID]) => {
    if (String(id) === String(ovConst.ClientSettings.ServID)) return;
    ovConst.ClientSettings.ServID = id;
    saveSettings();
  });
  root.$on("saveClientSettings", saveSettings);
  root.$on("quitFromProgram", (_, [withoutAsking]) => {
    const quit = () => void quitProgram(root, statistics);
    const isToAsk = ovConst.ClientSettings.GeneralConfirmExit || root.userStorage?.hasWriteFailed;
    if (isToAsk && !withoutAsking) root.$broadcast("confirmExit", [quit]);
    else quit();
  });
  root.$on("getSystemInfo", async (_, [callback]) => {
    root.clientSysInfo = await askHost(CMD.ce_get_ov_client_info);
    callback?.(root.clientSysInfo);
  });
  root.$on("setClientTitle", () => tellHost(CMD.ce_set_title, windowTitle()));
  root.$on("logoutUser", logout);

  const inSession = (act: () => void) => () => !ovConst.LoggedIn || act();
  const quit = () => {
    if (ovService.checkRights(CMD.RS.QAllowCloseProgram)) root.$broadcast("quitFromProgram");
  };
  /** Leads from a page to the conversation, and from there out of sight. */
  const leave = () => {
    // Whoever gives up a window that is still to come doesn't mean this one.
    if (isAwaiting()) return endResultWait();
    if (["ChatFrame", "Welcome"].includes(root.visibleFrame())) tellHost(CMD.ce_hide_program);
    else root.leavePage();
  };
  const systemKeys = [
    { key: keyCodes.x, altKey: true, func: inSession(quit) },
    { key: keyCodes.esc, func: inSession(leave) },
    { key: keyCodes.f11, func: inSession(() => tellHost(CMD.ce_toggle_min_max)) },
    { key: keyCodes.a, altKey: true, func: inSession(() => void root.$broadcast("logoutUser")) },
  ];

  // However long it takes: the next change would overwrite the settings that the page doesn't know.
  const fromHost = <T>(answer: Promise<T>) =>
    answer.catch(({ message }: Error) => void console.warn(`The start goes on without an answer: ${message}`));
  const ask = () => ({
    servers: fromHost(askHost(CMD.ce_get_server_list)),
    settings: fromHost(askHost(CMD.ce_get_client_settings)),
  });
  // The host answers while the texts are on their way.
  let atStart: ReturnType<typeof ask> | undefined = ask();
  const login = fromHost(askHost(CMD.ce_load_autoconnect_server));
  return {
    async prepareActions(lang) {
      bootReached("texts");
      tellHost(CMD.ce_set_language, lang);
      const asked = atStart ?? ask();
      // Who changes the language later may have typed another login, and have it under way.
      if (atStart) takeLogin(await login);
      atStart = undefined;
      bootReached("login");
      for (const entry of Object.values((await asked.servers) ?? {})) servers.addServerInfo(entry);
      bootReached("servers");
      loadSettings(await asked.settings);
      bootReached("settings");
      root.$broadcast("showLogin", [lang]);
      bootFinished();
      applySettings();
    },
  };

  function takeLogin(stored: HostAnswer<typeof CMD.ce_load_autoconnect_server> | undefined): void {
    if (ovService.storage.get(ovConst.storageFields.AutoRld)) {
      // The user has logged out: this start waits for a login by hand.
      ovService.ClearSessionSettings(true);
      return;
    }
    if (!stored) return;
    ovConst.LoginInfo = {
      login: String(stored.nick || stored.uin || ""),
      pwd: stored.pwd,
      servPwd: stored.srvpwd,
      rm: ovService.convertIntToBool(stored.autoconnect),
    };
  }

  function loadSettings(record: HostAnswer<typeof CMD.ce_get_client_settings> | undefined): void {
    if (record) loadHostSettings(record);
    const { ServID } = ovConst.ClientSettings;
    // Who changes the language may have chosen another server than the last one.
    if (!ovConst.ServerInfo.ID) servers.setCurrentServerByID(servers.getServerIdByServID(ServID));
    // Nobody else can say where the remembered login belongs.
    if (!ovConst.ServerInfo.ID) ovConst.LoginInfo.rm = false;
  }

  function saveSettings(): void {
    askHost(CMD.ce_set_client_settings, ovConst.ClientSettings).catch(({ message }: Error) => {
      root.$broadcast("shortErrorMsg", [message]);
    });
    applySettings();
  }

  function logout(): void {
    if (!ovService.checkRights(CMD.RS.QAllowAccountsManager)) return;
    void logOut(root);
    servers.setAutoConnectInfo("", false, "");
  }
}
