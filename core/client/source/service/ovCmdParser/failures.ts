import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isAwaiting, runAsResult } from "../../ui/keyboardFocus.ts";
import { text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import { session } from "../session.ts";
import type { HostHandlers, HubContext, ServerHandlers } from "./hub.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server has refused something without naming the request, so any pending one may stay without a response. */
    serverRefused(): void;
    /** The user has cancelled the login in progress. */
    loginCancelled(): void;
  }
}

type ServerError = ServerMessages[typeof CMD.sc_error];
type ErrorItems = NonNullable<ServerError["Params"]>;

const { NetworkError, Disconnected, WrongPassword } = CMD.Errors;

/** The connection was lost, the server refused a request, or it ended the session. */
type Failure = "disconnect" | "refusal" | "sessionEnd";

/**
 * "reconnect": the client retries the login until it succeeds. The others show the error first; then the session goes
 * on, the login form opens, or the page reloads.
 */
type Outcome = "reconnect" | "continue" | "loginForm" | "reload";

/** Once a user is accepted, the units hold their data, so that another user needs a fresh page. */
const outcomes = {
  typedLogin: { disconnect: "loginForm", refusal: "loginForm", sessionEnd: "loginForm" },
  rememberedLogin: { disconnect: "reconnect", refusal: "loginForm", sessionEnd: "loginForm" },
  reconnecting: { disconnect: "reconnect", refusal: "reconnect", sessionEnd: "reload" },
  typedAccepted: { disconnect: "reload", refusal: "continue", sessionEnd: "reload" },
  open: { disconnect: "reconnect", refusal: "continue", sessionEnd: "reload" },
} satisfies Record<string, Record<Failure, Outcome>>;

/** Undefined without a session: late events of its old connection are ignored. */
function sessionStage(): keyof typeof outcomes | undefined {
  const { phase, id, isTyped, isReconnect } = session;
  if (!id || phase === "leaving") return undefined;
  if (phase === "registering") return "typedLogin";
  if (phase === "login") return isTyped ? "typedLogin" : isReconnect ? "reconnecting" : "rememberedLogin";
  return phase === "accepted" && isTyped ? "typedAccepted" : "open";
}

/** Errors that end an open session. */
const fatalErrors = new Set([3, 4, 14, 15, 21, 23, 24, 44, 60, 71, 79, 80, 81, 82, 92]);

/**
 * Errors after which no login is retried: the account is blocked or deleted, its password has changed, or the versions
 * are incompatible. A domain may even lock an account after repeated attempts with an old password.
 */
const lastingRefusals = new Set([4, 14, 15, 17, 71, 79, 80, 81, 82, 92, 209]);

/**
 * Errors that may only refuse a change of the user's own account, with the request for it: the old password is wrong,
 * or the nickname is taken.
 */
const refusedChanges = new Map<number, string>([
  [WrongPassword, CMD.cs_set_account_password],
  [21, CMD.cs_set_uin_info],
  [23, CMD.cs_set_uin_info],
]);

/** Errors shown as a toast: a message was not forwarded, or the offered update can't be installed here. */
const isPassingError = (number: number) => number === 147 || (number >= 412 && number <= 416);

/**
 * Called when the client is offline until the user does something. With the window hidden or minimised, they would
 * believe that they are still online.
 */
export function showHiddenWindow(): void {
  const { visible, minimize } = ovConst.mainWindowSate;
  if (!visible || minimize) tellHost(CMD.ce_show_on_top);
}

/** Handles the server's errors, lost connections and the end of the program. */
export function failureHandlers(context: HubContext) {
  const { root } = context;

  function onRefusal(): void {
    context.callbacks.onRefusal();
    root.$broadcast("serverRefused");
  }

  function onError({ ErrNum, Params: params = [text("connection.none")], PortNode, HTTPS }: ServerError): void {
    const number = ErrNum || NetworkError;
    const message = ovService.Error(number) ?? "";
    if (!ovConst.LoggedIn && PortNode !== undefined) Object.assign(ovConst.UserInfo, { PortNode, HTTPS });
    console.warn(`ERR [${number}]: ${ovService.myReplace(message, params)}`);
    if (isPassingError(number)) {
      root.ErrorActions[number]?.(params);
      onRefusal();
      root.$broadcast("shortErrorMsg", [message ? ovService.myReplace(message, params) : text("forward.failed")]);
      return;
    }

    const change = refusedChanges.get(number);
    if (change && context.callbacks.takeFirst(change, () => true)) {
      showRefusal(number, message, params, change === CMD.cs_set_account_password);
      return;
    }

    if (number === NetworkError) {
      // In an open session the next ping detects a lost connection.
      if (!ovConst.LoggedIn) fail("disconnect", number, message, params);
      return;
    }
    // Read first, because the handlers of `serverRefused` stop waiting.
    const wasAwaiting = isAwaiting();
    onRefusal();
    // Drops the pending account changes. Otherwise they would take the response to the user's next attempt.
    const dropped = [...refusedChanges.values()].filter((code) => context.callbacks.takeFirst(code, () => true));
    const isSessionEnd = (session.phase === "login" ? lastingRefusals : fatalErrors).has(number);
    const isAwaited = wasAwaiting || dropped.includes(CMD.cs_set_account_password);
    fail(isSessionEnd ? "sessionEnd" : "refusal", number, message, params, isAwaited);
  }

  /** Only an answer that the user waits for takes the focus. */
  function showRefusal(code: number | string, text: string, params: ErrorItems, isAwaited: boolean): void {
    const show = () => root.$broadcast("ErrorMsg", [code, text, params]);
    if (isAwaited) runAsResult(show);
    else show();
  }

  function fail(
    failure: Failure,
    code: number | string,
    text: string,
    params: ErrorItems = [],
    isAwaited = false,
  ): void {
    const stageBefore = sessionStage();
    if (!stageBefore) return;
    const { isReconnect } = session;
    const runErrorAction = () => root.ErrorActions[Number(code)]?.(params);
    const outcome: Outcome = outcomes[stageBefore][runErrorAction() ? "sessionEnd" : failure];
    if (outcome === "reconnect") {
      const reason = ovService.myReplace(text, params);
      // Only a bad certificate is explained, because it won't recover by itself.
      restore(/certificate/.test(reason) ? reason : "");
      return;
    }

    if (outcome === "continue") {
      // The refused request may be the one for the user directory. The login goes on without it; missing people are
      // added later.
      if (!ovConst.LoggedIn) context.callbacks.takeFirst(CMD.cs_get_fresh_users_data, () => true)?.([]);
      root.$broadcast("hidelockInterface", ["all"]);
      showRefusal(code, text, params, isAwaited);
      return;
    }
    // Otherwise calls and voice messages would keep the microphone open behind the error.
    root.$broadcast("stopCurrentCall");
    root.$broadcast("keepRecording");
    session.change("out");
    // Removes the notice that the connection is being restored.
    if (isReconnect) root.$broadcast("hideAllErrors");
    showHiddenWindow();
    const onErrorClosed = () => {
      // The error box takes a while to fade out. The user may have logged in again by then.
      if (session.phase !== "out") return;
      root.$broadcast("hidelockInterface", ["all"]);
      runErrorAction();
      // After a lost connection the saved login is still valid.
      if (failure === "disconnect") ovService.SaveSessionSettings(ovConst.LoginInfo.login);
      else if (stageBefore !== "typedLogin") root.UNIT.ctrlServersManager.setAutoConnectInfo("", false, "");
      if (outcome === "reload") location.reload();
      else showForm();
    };
    root.$broadcast("ErrorMsg", [code, text, params, onErrorClosed]);
  }

  function showForm(): void {
    root.$broadcast("showLogin");
    root.$broadcast("enableLogin");
  }

  /** Shows that the connection is being restored. The phase "lost" starts the reconnect. */
  function restore(reason: string): void {
    const wasLoggedIn = ovConst.LoggedIn;
    session.change("lost");
    if (wasLoggedIn) {
      ovConst.confsGrants = {};
      root.$broadcast("closeKanban");
      root.$broadcast("closeAdmin");
      root.$broadcast("closeForum");
      root.$broadcast("stopCurrentCall");
      root.$broadcast("clearNotificationBlink");
    }
    const message = `${ovService.Error(Disconnected)}\n${text("connection.restoring")}\n${reason}`.trimEnd();
    root.$broadcast("ErrorMsg", [Disconnected, message, [], logOut, text("connection.giveUp")]);
  }

  /** Forgets the saved login, so that the reloaded page doesn't log in by itself. */
  function logOut(): void {
    ovService.ClearSessionSettings(true, true);
    location.reload();
  }

  root.$on("loginCancelled", () => {
    // Without a reload the client would log in again by itself, or the next user would get the data loaded for this one.
    if (root.loginFormHidden) return logOut();
    session.change("out");
    showForm();
  });

  const onDrop = () => fail("disconnect", "0", text("connection.none"));

  function onCloseRequest(): void {
    const mayClose = !ovConst.LoggedIn || ovService.checkRights(CMD.RS.QAllowCloseProgram);
    if (!mayClose || root.exitConfirmWindow) return;
    root.$broadcast("hidelockInterface", ["all"]);
    // The login form and errors stay open in case the user answers "No".
    root.$broadcast("quitFromProgram");
  }

  return {
    server: {
      [CMD.sc_error]: onError,
      [CMD.sc_drop_connect]: onDrop,
      [CMD.sc_halt]: () => {
        session.change("out");
        console.log("ProcessCMD[_CMD_.sc_halt]");
        root.$broadcast("quitFromProgram", [true]);
      },
    },
    host: {
      // Queued, so that commands received before the disconnect are still handled.
      [CMD.ec_drop_connect]: () => root.ProcessCMD([CMD.sc_drop_connect, {}]),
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
  } satisfies { server: ServerHandlers; host: HostHandlers };
}
