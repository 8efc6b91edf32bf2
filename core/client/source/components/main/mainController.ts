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
    /** Loads the texts of a language, given as `detectLang` returns it, and then shows the first screen. */
    ChangLanguage(path: string, language: string): void;
    /** Calls `resized` with the new size of the viewport after each change. */
    windowResize(resized: (width: number, height: number) => void): void;
  }
}

interface Parts {
  hub: OvCmdParser;
  connect: OvConnect;
  statistics?: OvStatistics;
}

/** Adds the shared functions to the root scope, connects the page to the host and loads the language. */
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
    // The close may have been cancelled, for example to hide the window instead.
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

  /** Removes the dialog of a partner who doesn't accept messages or no longer exists. */
  function dropPartner([uin]: readonly string[]): undefined {
    // During a login, the error may be about the user's own account.
    if (!ovConst.LoggedIn) return;
    root.$broadcast("dialogGone", [`UIN-${uin}`]);
    root.$broadcast("removeDialogFromList", [Number(uin), true]);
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
