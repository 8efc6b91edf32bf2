import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { HostHandlers, HubContext, ServerHandlers } from "./hub.ts";
import { showReconnectNotice } from "./reconnectNotice.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server has refused something and does not say what: whoever waits for it may wait in vain. */
    serverRefused(): void;
  }
}

type ServerError = ServerMessages[typeof CMD.sc_error];
type ErrorItems = NonNullable<ServerError["Params"]>;

const { NetworkError, Disconnected, WrongPassword, WrongServerVersion, ConnectionLimit } = CMD.Errors;

/** Errors that end a session that is under way; before the login is accepted, every error does. */
const fatalErrors = new Set([3, 4, 14, 15, 21, 23, 24, 44, 60, 71, 79, 80, 81, 82, 92]);

/**
 * Refusals that no further attempt changes: the account is blocked or gone, its domain has another password by now, or the
 * versions don't fit. A domain may even lock an account whose old password it hears again and again.
 */
const lastingRefusals = new Set([4, 15, 71, 79, 82, 92, WrongServerVersion, ConnectionLimit]);

/** Some of them only refuse what the user wants to change of himself: his old password is wrong, or the nickname taken. */
const refusedChanges = new Map<number, string>([
  [WrongPassword, CMD.cs_set_account_password],
  [21, CMD.cs_set_uin_info],
  [23, CMD.cs_set_uin_info],
]);

/** Told in passing: a message was not forwarded, or the update that the server offers can't be installed here. */
const isPassingError = (number: number) => number === 147 || (number >= 412 && number <= 416);

/** The server's errors, and the end of the connection or of the program, whoever brings the news. */
export function failureHandlers(context: HubContext): { server: ServerHandlers; host: HostHandlers } {
  const { root } = context;
  const isAccepted = () => ovConst.SessionID !== "" && ovConst.SessionID === context.accepted;

  function doubt(): void {
    context.callbacks.doubt();
    root.$broadcast("serverRefused");
  }

  function onError({ ErrNum, Params: params = [ovService.Lang(517)], PortNode, HTTPS }: ServerError): void {
    const number = ErrNum || NetworkError;
    const text = ovService.Error(number) ?? "";
    if (!ovConst.LoggedIn && PortNode !== undefined) Object.assign(ovConst.UserInfo, { PortNode, HTTPS });
    console.warn(`ERR [${number}]: ${ovService.myReplace(text, params)}`);
    if (isPassingError(number)) {
      root.ErrorActions[number]?.(params);
      doubt();
      root.$broadcast("shortErrorMsg", [text ? ovService.myReplace(text, params) : ovService.Lang(993)]);
      return;
    }

    const change = refusedChanges.get(number);
    if (change && context.callbacks.takeFirst(change, () => true)) {
      root.$broadcast("ErrorMsg", [number, text, params]);
      return;
    }

    // That a connection broke comes as an error or with the next ping, whichever is first.
    const isLogin = !ovConst.LoggedIn && ovConst.PingTimer && root.loginFormHidden && !root.restoreConnection;
    if (number === NetworkError && isLogin) {
      onDrop();
      return;
    }

    tellFailure(number, text, params);
  }

  /** The user learns of it. What ends the session, or the way to one, leads him to the next login. */
  function tellFailure(number: number, text: string, params: ErrorItems): void {
    const act = () => root.ErrorActions[number]?.(params);
    // A login that the server has accepted does not fail with what it asks for on its way, only with its connection.
    const inSession = ovConst.LoggedIn || (isAccepted() && number !== NetworkError);
    // Nor does it wait for what may have been refused: the directory also takes people who come later.
    if (inSession && !ovConst.LoggedIn) context.callbacks.takeFirst(CMD.cs_get_fresh_users_data, () => true)?.([]);
    const isTheEnd = act() || !inSession || fatalErrors.has(number);
    if (number !== NetworkError) {
      doubt();
      // Whoever then tries it in another way gets the next answer: the old order would take it for its own.
      for (const change of refusedChanges.values()) context.callbacks.takeFirst(change, () => true);
    }
    if (isTheEnd) root.$broadcast("StopPingTimer");
    const isRestoring = root.restoreConnection && !ovConst.LoggedIn && isTheEnd;
    // The action may have brought the login form back.
    if (isRestoring && root.loginFormHidden && !lastingRefusals.has(number)) {
      const reason = ovService.myReplace(text, params);
      // Networks recover, and servers come back. A bad certificate waits for somebody who hears of it.
      showReconnectNotice(root, false, /certificate/.test(reason) ? reason : "");
      return;
    }
    const show = (then: () => void) => {
      // Whoever has hidden the window would go on believing that he is there for his colleagues.
      if (isTheEnd && !ovConst.mainWindowSate.visible) tellHost(CMD.ce_show_on_top);
      const closed = () => {
        root.$broadcast("hidelockInterface", ["all"]);
        act();
        then();
      };
      root.$broadcast("ErrorMsg", [number, text, params, closed]);
    };
    if (isRestoring || (inSession ? isTheEnd : root.loginFormHidden)) {
      // In place of the notice that the connection is being restored.
      if (isRestoring) root.$broadcast("hideAllErrors");
      show(() => {
        // A network that is down says nothing against the login: the next start tries it again.
        if (number !== NetworkError) root.UNIT.ctrlServersManager.setAutoConnectInfo("", false, "");
        // Whoever logs in next must not meet this user's dialogs and drafts.
        if (isRestoring || inSession) location.reload();
        else root.$broadcast("showLogin");
      });
      return;
    }
    if (number === NetworkError && (inSession || context.registered)) return;
    if (inSession && root.$broadcast("areErrorsTooMany")) return;
    // The box gives the focus back: whoever was writing elsewhere goes on there.
    const wasWriting = document.activeElement?.matches("input, textarea");
    show(() => {
      if (!inSession) root.$broadcast("enableLogin");
      if (!wasWriting) root.$broadcast("focusToEnterChat");
    });
  }

  function onDrop(): void {
    const inSession = ovConst.LoggedIn || (ovConst.PingTimer && (root.restoreConnection || root.LoginIsFinished));
    ovConst.confsGrants = {};
    root.LoginIsFinished = false;
    if (inSession) {
      root.$broadcast("hideBroadcast");
      root.$broadcast("StopPingTimer");
      root.$broadcast("closeKanban");
      root.$broadcast("closeAdmin");
      root.$broadcast("closeForum");
      root.$broadcast("stopCurrentCall");
      root.$broadcast("clearNotificationBlink");
      showReconnectNotice(root, true);
    } else if (ovConst.PingTimer) {
      onDroppedLogin();
    } else if (Number(root.lastError) === Disconnected) {
      showReconnectNotice(root, false);
      tellHost(CMD.ce_client_disconnected);
      root.$broadcast("stopCurrentCall");
      root.$broadcast("clearNotificationBlink");
    }
  }

  /** The login had its session id, but never came to its end. */
  function onDroppedLogin(): void {
    const { LoginInfo } = ovConst;
    const cancelled = root.dropConnectOnLogin;
    // The units have begun to load what belongs to this user, and the next login may be another one's.
    const showForm = isAccepted() ? () => location.reload() : () => void root.$broadcast("showLogin");
    root.$broadcast("StopPingTimer");
    root.$broadcast("setClientTitle");
    root.$broadcast("hideChatWrapper");
    root.$broadcast("hidelockInterface", ["all"]);
    if (LoginInfo.rm && !cancelled) {
      console.log("_CMD_.sc_drop_connect => login");
      root.$broadcast("showLogin", [ovConst.Lang, true]);
      // Who typed the login has the form back, and nothing tries again by itself.
      if (!root.loginFormHidden) root.$broadcast("ErrorMsg", ["0", ovService.Lang(517), [], showForm]);
      return;
    }
    ovService.SaveSessionSettings(LoginInfo.login);
    Object.assign(LoginInfo, { pwd: "", servPwd: "", rm: false });
    // Who cancelled the login knows why there is no connection.
    if (cancelled) showForm();
    else root.$broadcast("ErrorMsg", ["0", ovService.Lang(517), [], showForm]);
  }

  function onCloseRequest(): void {
    const mayClose = !ovConst.LoggedIn || ovService.checkRights(CMD.RS.QAllowCloseProgram);
    if (!mayClose || root.exitConfirmWindow) return;
    root.$broadcast("hidelockInterface", ["all"]);
    root.$broadcast("hideAllErrors");
    // The login form stays: who answers "No" needs it.
    root.$broadcast("quitFromProgram");
  }

  return {
    server: {
      [CMD.sc_error]: onError,
      [CMD.sc_drop_connect]: onDrop,
      [CMD.sc_halt]: () => {
        root.$broadcast("StopPingTimer");
        console.log("ProcessCMD[_CMD_.sc_halt]");
        root.$broadcast("quitFromProgram", [true]);
      },
    },
    host: {
      [CMD.ec_drop_connect]: onDrop,
      [CMD.ec_system_suspend]: () => {
        root.systemSuspened = true;
      },
      [CMD.ec_system_resume]: () => {
        root.systemSuspened = false;
        root.$broadcast("ReconnectLoop");
      },
      [CMD.ec_close_program]: onCloseRequest,
      [CMD.ec_logout]: () => root.$broadcast("logoutUser"),
    },
  };
}
