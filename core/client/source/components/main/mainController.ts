import { CMD } from "../../../modules/cmd/cmd.ts";
import { initClientData } from "../../../modules/controllers/initClientData.ts";
import type { OvConnect } from "../../../modules/controllers/ovConnect.ts";
import { cLog } from "../../../modules/ovtools/console_logging/consoleMirror.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvStatistics } from "../../../modules/ovtools/other/ovStatistics.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { textSources } from "../../../modules/ovtools/ovService/textSources.ts";
import type { OvCmdParser } from "../../service/ovCmdParser/index.ts";
import { ovConst } from "../../service/ovConst.ts";
import { createCommandGateway } from "./commandGateway.ts";
import { errorBoxes } from "./errorBoxes.ts";
import { keepAlive } from "./keepAlive.ts";
import { addPersonActions } from "./personMenu.ts";
import { rightsHooks } from "./rightsHooks.ts";
import { userActions } from "./userActions.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Loads the texts of a language, given as `detectLang` does; then the first screen shows in it. */
    ChangLanguage(path: string, language: string): void;
    /** Calls back with the size of the visible page whenever it has changed. */
    windowResize(resized: (width: number, height: number) => void): void;
  }
}

interface Parts {
  hub: OvCmdParser;
  connect: OvConnect;
  statistics?: OvStatistics;
}

/** Makes the shared scope the page's root interface, joins the page to the host and starts with the language. */
export function mainController(root: RootScope, { hub, connect, statistics }: Parts): void {
  ovService._hotkeys = new ovService.HotkeyManager();
  Object.assign(root, createCommandGateway(root, hub, statistics), rightsHooks(), {
    hotKeyDispatcher: ovService._hotkeys,
    userActions: userActions(root),
    getDisplayName: (uin) => root.$broadcast("getUserSmallInfo", [uin])?.DisplayName ?? "",
    ErrorActions: { 11: dropPartner, 17: dropPartner },
    HostErrors: {},
    needFoto: false,
    loginFormHidden: false,
    systemSuspened: false,
    exitConfirmWindow: false,
  } satisfies Partial<RootScope>);
  addPersonActions(root);
  trackSize(root);
  errorBoxes(root);
  const stopReconnect = keepAlive(root, { connect, hub, statistics });
  const clientData = initClientData(root, statistics);
  cLog((kind, text) => tellHost(CMD.ce_console_log, kind, text));

  root.$on("ChangLanguage", async (_event, [, language]) => {
    ovConst.Lang = language;
    document.documentElement.lang = language;
    const sources = textSources.map((source) => ovService.loadTextSource(source));
    await Promise.all([ovService.loadErrorTexts(), ...sources]);
    if (language === ovConst.Lang) await clientData.prepareActions(language);
  });
  addEventListener("beforeunload", (event) => {
    // The host may still refuse, and only hide the window.
    if (event.defaultPrevented) return;
    stopReconnect();
    tellHost(CMD.ce_stop_ftp_server);
    if (ovConst.LoggedIn) root.SendCMDToServer([CMD.cs_quit, ovConst.SessionID]);
  });
  Object.assign(ovConst.LoginInfo, ovService.LoadSessionSettings());
  root.$broadcast(
    "ChangLanguage",
    ovService.detectLang(String(ovService.storage.get(ovConst.storageFields.lang) ?? "")),
  );

  /** The partner does not take messages, or there is no such user (any more). */
  function dropPartner([uin]: readonly string[]): undefined {
    if (ovConst.LoggedIn) {
      root.$broadcast("dialogGone", [`UIN-${uin}`]);
      root.$broadcast("removeDialogFromList", [Number(uin), true]);
    } else {
      root.UNIT.ctrlServersManager.setAutoConnectInfo("", false, "");
      root.$broadcast("showLogin");
    }
  }
}

function trackSize(root: RootScope): void {
  const listeners: ((width: number, height: number) => void)[] = [];
  const measure = () => {
    root.wndSize = { width: innerWidth, height: innerHeight };
  };
  measure();
  root.$on("windowResize", (_event, [resized]) => void listeners.push(resized));
  addEventListener("resize", () => {
    measure();
    for (const resized of listeners) resized(root.wndSize.width, root.wndSize.height);
  });
}
