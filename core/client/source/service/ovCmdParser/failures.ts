import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isAwaiting, runAsResult } from "../../ui/keyboardFocus.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import { session } from "../session.ts";
import type { HostHandlers, HubContext, ServerHandlers } from "./hub.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The server has refused something and does not say what: whoever waits for it may wait in vain. */
    serverRefused(): void;
    /** The user doesn't want to wait for the end of the login. */
    loginCancelled(): void;
  }
}

type ServerError = ServerMessages[typeof CMD.sc_error];
type ErrorItems = NonNullable<ServerError["Params"]>;

const { NetworkError, Disconnected, WrongPassword } = CMD.Errors;

/** The line is gone; the server refuses something, or the session itself. */
type Failure = "gone" | "refusal" | "end";

/**
 * What it leads to. "again": the client logs in by itself until it succeeds. The others tell the user, and when he has
 * read it the session goes on, the login form is there, or the page begins anew.
 */
type Outcome = "again" | "goesOn" | "form" | "anew";

/** The units load what belongs to a user once he is let in: from there on the next one needs a new page. */
const outcomes = {
  typed: { gone: "form", refusal: "form", end: "form" },
  remembered: { gone: "again", refusal: "form", end: "form" },
  returning: { gone: "again", refusal: "again", end: "anew" },
  typedAccepted: { gone: "anew", refusal: "goesOn", end: "anew" },
  open: { gone: "again", refusal: "goesOn", end: "anew" },
} satisfies Record<string, Record<Failure, Outcome>>;

/** None without a session: what its old line still brings means nothing. */
function stage(): keyof typeof outcomes | undefined {
  const { phase, id, isTyped, isReturn } = session;
  if (!id || phase === "leaving") return undefined;
  if (phase === "registering") return "typed";
  if (phase === "login") return isTyped ? "typed" : isReturn ? "returning" : "remembered";
  return phase === "accepted" && isTyped ? "typedAccepted" : "open";
}

/** Errors that end a session that is under way. */
const fatalErrors = new Set([3, 4, 14, 15, 21, 23, 24, 44, 60, 71, 79, 80, 81, 82, 92]);

/**
 * Refusals of a login that no further attempt changes: the account is blocked or gone, its password or that of its domain
 * is another one by now, or the versions don't fit. A domain may even lock an account whose old password it hears again
 * and again.
 */
const lastingRefusals = new Set([4, 14, 15, 17, 71, 79, 80, 81, 82, 92, 209]);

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
      runAsResult(() => root.$broadcast("ErrorMsg", [number, text, params]));
      return;
    }

    if (number === NetworkError) {
      // In a session the next ping tells of it.
      if (!ovConst.LoggedIn) fail("gone", number, text, params);
      return;
    }
    // Whoever hears of the refusal stops waiting.
    const isAwaited = isAwaiting();
    doubt();
    // Whoever then tries it in another way gets the next answer: the old order would take it for its own.
    const changes = [...refusedChanges.values()].map((code) => context.callbacks.takeFirst(code, () => true));
    const isTheEnd = (session.phase === "login" ? lastingRefusals : fatalErrors).has(number);
    fail(isTheEnd ? "end" : "refusal", number, text, params, isAwaited || changes.some(Boolean));
  }

  function fail(
    failure: Failure,
    code: number | string,
    text: string,
    params: ErrorItems = [],
    isAnswer = false,
  ): void {
    const before = stage();
    if (!before) return;
    const { isReturn } = session;
    const act = () => root.ErrorActions[Number(code)]?.(params);
    const outcome: Outcome = outcomes[before][act() ? "end" : failure];
    if (outcome === "again") {
      const reason = ovService.myReplace(text, params);
      // Networks recover, and servers come back. A bad certificate waits for somebody who hears of it.
      restore(/certificate/.test(reason) ? reason : "");
      return;
    }

    if (outcome === "goesOn") {
      // The login doesn't wait for what may have been refused: the directory also takes people who come later.
      if (!ovConst.LoggedIn) context.callbacks.takeFirst(CMD.cs_get_fresh_users_data, () => true)?.([]);
      root.$broadcast("hidelockInterface", ["all"]);
      const tell = () => root.$broadcast("ErrorMsg", [code, text, params]);
      if (isAnswer) runAsResult(tell);
      else tell();
      return;
    }
    session.change("out");
    // In place of the notice that the connection is being restored.
    if (isReturn) root.$broadcast("hideAllErrors");
    // Whoever has hidden the window would go on believing that he is there for his colleagues.
    if (!ovConst.mainWindowSate.visible) tellHost(CMD.ce_show_on_top);
    const closed = () => {
      // The box takes a while to fade out, and the user may have logged in again meanwhile.
      if (session.phase !== "out") return;
      root.$broadcast("hidelockInterface", ["all"]);
      act();
      // A line that breaks says nothing against the login.
      if (failure === "gone") ovService.SaveSessionSettings(ovConst.LoginInfo.login);
      else if (before !== "typed") root.UNIT.ctrlServersManager.setAutoConnectInfo("", false, "");
      if (outcome === "anew") location.reload();
      else showForm();
    };
    root.$broadcast("ErrorMsg", [code, text, params, closed]);
  }

  function showForm(): void {
    root.$broadcast("showLogin");
    root.$broadcast("enableLogin");
  }

  /** Tells that the connection is being restored, and goes about it. */
  function restore(reason: string): void {
    const wasLoggedIn = ovConst.LoggedIn;
    session.change("lost");
    if (wasLoggedIn) {
      ovConst.confsGrants = {};
      root.$broadcast("hideBroadcast");
      root.$broadcast("closeKanban");
      root.$broadcast("closeAdmin");
      root.$broadcast("closeForum");
      root.$broadcast("stopCurrentCall");
      root.$broadcast("clearNotificationBlink");
    }
    const message = `${ovService.Error(Disconnected)}\n${ovService.Lang(539)}\n${reason}`.trimEnd();
    root.$broadcast("ErrorMsg", [Disconnected, message, [], giveUp, ovService.Lang(540)]);
  }

  /** The next start waits for the user to log in. */
  function giveUp(): void {
    ovService.ClearSessionSettings(true, true);
    location.reload();
  }

  root.$on("loginCancelled", () => {
    // Else it would begin again by itself, or with what the units have loaded of this user.
    if (root.loginFormHidden) return giveUp();
    session.change("out");
    showForm();
  });

  const onDrop = () => fail("gone", "0", ovService.Lang(517));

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
        session.change("out");
        console.log("ProcessCMD[_CMD_.sc_halt]");
        root.$broadcast("quitFromProgram", [true]);
      },
    },
    host: {
      // What the connection has brought before is still handled.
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
  };
}
