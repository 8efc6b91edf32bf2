/**
 * Connects the page to the host: loads the data for the first screen, and handles the events through which other
 * modules use the host.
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
    /** What the client last told a server about itself. Null until the host has returned it. */
    clientSysInfo: (ClientInformation & { serverHWID: string }) | null;
  }
  interface PageEvents {
    /** Enables the shortcuts of a session. From then on, closing the window only hides it. */
    enableGlobalHotKeys(): void;
    disableGlobalHotKeys(): void;
    /** Saves the server that the user works with. Without an ID, the saved one stays. */
    saveCurrentServerID(id?: number | string | null): void;
    saveClientSettings(): void;
    /** Asks for confirmation if the settings say so, or if unsent texts could not be stored. */
    quitFromProgram(withoutAsking?: boolean): void;
    getSystemInfo(callback?: (facts: ClientInformation) => void): void;
    setClientTitle(): void;
    logoutUser(): void;
  }
}

interface ClientData {
  /** Loads the data for the first screen and shows it. Called each time the texts of a language have been loaded. */
  prepareActions(lang: string): Promise<void>;
}

export function initClientData(root: RootScope, statistics?: OvStatistics): ClientData {
  const servers = new CtrlServersManager(root);
  root.UNIT = { ctrlServersManager: servers };
  root.clientSysInfo = null;
  root.$broadcast("prepareHost");

  root.$on("enableGlobalHotKeys", () => {
    // Registered only once. If a reconnect registered it again, Esc would hide the program instead of closing what is
    // open above it.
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
    const needsConfirmation = ovConst.ClientSettings.GeneralConfirmExit || root.userStorage?.hasWriteFailed;
    if (needsConfirmation && !withoutAsking) root.$broadcast("confirmExit", [quit]);
    else quit();
  });
  root.$on("getSystemInfo", async (_, [callback]) => {
    root.clientSysInfo = await askHost(CMD.ce_get_ov_client_info);
    callback?.(root.clientSysInfo);
  });
  root.$on("setClientTitle", () => tellHost(CMD.ce_set_title, windowTitle()));
  root.$on("logoutUser", logout);

  const whenLoggedIn = (act: () => void) => () => !ovConst.LoggedIn || act();
  const quit = () => {
    if (ovService.checkRights(CMD.RS.QAllowCloseProgram)) root.$broadcast("quitFromProgram");
  };
  /** Esc returns from another view to the conversation, and hides the program from there. */
  const goBack = () => {
    // While a requested window is still loading, Esc only cancels that window.
    if (isAwaiting()) return endResultWait();
    if (["ChatFrame", "Welcome"].includes(root.visibleFrame())) tellHost(CMD.ce_hide_program);
    else root.leavePage();
  };
  const systemKeys = [
    { key: keyCodes.x, altKey: true, func: whenLoggedIn(quit) },
    { key: keyCodes.esc, func: whenLoggedIn(goBack) },
    { key: keyCodes.f11, func: whenLoggedIn(() => tellHost(CMD.ce_toggle_min_max)) },
    { key: keyCodes.a, altKey: true, func: whenLoggedIn(() => void root.$broadcast("logoutUser")) },
  ];

  // No timeout: if the page started with default settings, the next change would overwrite the stored ones.
  const orUndefined = <T>(answer: Promise<T>) =>
    answer.catch(({ message }: Error) => void console.warn(`The start goes on without an answer: ${message}`));
  const requestData = () => ({
    servers: orUndefined(askHost(CMD.ce_get_server_list)),
    settings: orUndefined(askHost(CMD.ce_get_client_settings)),
  });
  // Requested at once, so that the host answers while the texts are loading.
  let startRequests: ReturnType<typeof requestData> | undefined = requestData();
  const login = orUndefined(askHost(CMD.ce_load_autoconnect_server));
  return {
    async prepareActions(lang) {
      bootReached("texts");
      tellHost(CMD.ce_set_language, lang);
      const requests = startRequests ?? requestData();
      // Only at the start: after a change of language, the user may already have typed another login.
      if (startRequests) loadLogin(await login);
      startRequests = undefined;
      bootReached("login");
      for (const entry of Object.values((await requests.servers) ?? {})) servers.addServerInfo(entry);
      bootReached("servers");
      loadSettings(await requests.settings);
      bootReached("settings");
      root.$broadcast("showLogin", [lang]);
      bootFinished();
      applySettings();
    },
  };

  function loadLogin(stored: HostAnswer<typeof CMD.ce_load_autoconnect_server> | undefined): void {
    if (ovService.storage.get(ovConst.storageFields.AutoRld)) {
      // The user has logged out, so this start doesn't log in automatically.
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
    // The user may have selected another server before changing the language.
    if (!ovConst.ServerInfo.ID) servers.setCurrentServerByID(servers.getServerIdByServID(ServID));
    // Without its server, the saved login can't be used.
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
