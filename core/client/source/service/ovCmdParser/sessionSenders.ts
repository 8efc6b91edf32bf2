import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import { session } from "../session.ts";
import type { HubContext, SpecialSenders } from "./hub.ts";

/** Senders for the commands whose payload isn't a plain list of arguments: logins, the ping and the logout. */
export function sessionSenders(context: HubContext): SpecialSenders {
  const { root, connect, callbacks } = context;
  const send = (CMD: string, Data: unknown) => connect.SendDataToServer({ CMD, Data });

  function sendLogin(login: string, pwd = "", servPwd = "", remember = false, SessionID?: string): void {
    prepare("login", login);
    connect.SetCallBackFunctionByCMD(CMD.Login, (answer) => {
      const [id, ...passwords] = answer.split("\r");
      if (passwords.length) {
        // The host returns passwords that are to be remembered in an encrypted form, which the next login sends as it
        // is.
        [ovConst.LoginInfo.pwd = "", ovConst.LoginInfo.servPwd = ""] = passwords;
        if (remember) ovService.SaveSessionSettings(ovConst.LoginInfo.login, true);
      }
      session.change("login", id);
    });
    ovConst.UserInfo.ClientType = root.clientSysInfo?.Client ?? "web";
    send(CMD.Login, { ...account(pwd, servPwd, remember), SessionID, Style: loginStyle(pwd) });
  }

  function sendRegistration(login: string, pwd = "", servPwd = "", remember = false, Email = "", Gender = 0): void {
    prepare("registering", login);
    Object.assign(ovConst.LoginInfo, { pwd, servPwd });
    connect.SetCallBackFunctionByCMD(CMD.Register, (answer) => session.change("registering", firstField(answer)));
    ovConst.UserInfo.ClientType = root.clientSysInfo?.Client ?? "web";
    send(CMD.Register, { ...account(pwd, servPwd, remember), Email, Gender, Style: CMD.loginStyle.STANDARD });
  }

  function sendTokenLogin(Token: string): void {
    Object.assign(ovConst.UserInfo, { ClientType: "web", TokenClient: "chat" });
    connect.SetCallBackFunctionByCMD(CMD.cs_login_by_token, (answer) => session.change("login", firstField(answer)));
    whenBlocked(() => {
      ovService.SaveSessionSettings(ovConst.LoginInfo.login);
      root.$broadcast("enableLogin");
    });
    send(CMD.cs_login_by_token, { Token, ClientType: "web", TokenClient: "chat", PingDelay: 1, ...browser() });
  }

  function checkInvitation(invitation: string): void {
    connect.SetCallBackFunctionByCMD(CMD.sn_invite, (answer) => {
      ovConst.confsGrants = {};
      callbacks.resolve(CMD.ns_check_invite, answer);
    });
    whenBlocked();
    send(CMD.ns_check_invite, `${invitation}\r${navigator.userAgent}`);
  }

  function prepare(phase: "login" | "registering", login: string): void {
    session.change(phase);
    ovConst.LoginInfo.login = String(login).replace("\\", "/");
    whenBlocked(() => ovService.SaveSessionSettings(ovConst.LoginInfo.login, ovConst.LoginInfo.rm));
  }

  /** Handles a login that the host itself refuses with an error number. */
  function whenBlocked(then?: () => void): void {
    connect.SetCallBackFunctionByCMD(CMD.Blocked, (number) => {
      console.warn("Blocked");
      session.change("out");
      then?.();
      root.$broadcast("hidelockInterface");
      root.$broadcast("ErrorMsg", [number, ovService.Error(number) ?? ""]);
    });
  }

  return {
    [CMD.Login]: sendLogin,
    [CMD.Register]: sendRegistration,
    [CMD.cs_login_by_token]: sendTokenLogin,
    [CMD.ns_check_invite]: checkInvitation,
    [CMD.Ping]: (id: string) => send(CMD.Ping, id),
    [CMD.cs_quit]: (id: string) => {
      session.change("leaving");
      root.$broadcast("setClientTitle");
      send(CMD.cs_quit, id);
    },
  };
}

/** The fields that a login and a registration have in common. */
function account(Pass: string, ServPass: string, RM: boolean): Record<string, unknown> {
  const { Host, Port, AltHost, AltPort, Secured } = ovConst.ServerInfo;
  return {
    Host,
    Port,
    AltHost,
    AltPort,
    Secured: ovService.convertIntToBool(Secured),
    UIN: ovConst.LoginInfo.login,
    Pass,
    ServPass,
    RM,
    PingDelay: 15,
    ClientType: ovConst.UserInfo.ClientType,
    ...browser(),
  };
}

function browser(): Record<string, unknown> {
  return {
    UserAgent: globalThis.navigator?.userAgent ?? "",
    Referral: globalThis.document?.referrer ?? "",
    UTC: new Date().getTimezoneOffset() / -60,
  };
}

/** "domain/name" is a user of the directory service. */
function loginStyle(password: string): string {
  const { AD, STANDARD, NO_PASS } = CMD.loginStyle;
  if (ovConst.LoginInfo.login.indexOf("/") > 0) return AD;
  return password ? STANDARD : NO_PASS;
}

function firstField(answer: string): string {
  return answer.split("\r", 1)[0] as string;
}
