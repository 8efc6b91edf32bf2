import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { logOut } from "../../../modules/controllers/endSession.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { session } from "../../service/session.ts";
import { focusSoon } from "../../ui/focusSoon.ts";
import { askConfirmation, askText, toast } from "../../ui/overlays.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { isConfirmationOpen, isPageCovered } from "../../ui/unsolicited.ts";
import { resetUserActivity } from "../../ui/userActivity.ts";
import { repeatLogin } from "../main/keepAlive.ts";
import { serverChoices } from "../serverManager/serverChoices.ts";
import { drawLogin, type LoginField, type LoginState } from "./view.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Shows the login form. If a language is given and the login is remembered, logs in without the form. */
    showLogin(lang?: string): void;
    hideLogin(): void;
    /** Called when the user has closed the message about a failed login. */
    enableLogin(): void;
    /** Adds servers that the host has stored or discovered. */
    addServerHostToList(servers: Record<string, ServerEntry>): void;
  }
}

/** Characters that a new login must not contain. */
const restrictedSymbols = '"/\\[]:;|=,+*?<>';

/** The login screen. The login itself waits until `sessionUnits` has loaded the units of a session. */
export function loginController(root: RootScope, sessionUnits: () => Promise<void>): void {
  const state: LoginState = {
    page: "enter",
    lang: "",
    login: "",
    password: "",
    regLogin: "",
    regPassword: "",
    regEmail: "",
    remember: false,
    servers: [],
    server: "",
    capsLock: false,
    keyboard: "EN",
    wrong: new Set(),
    help: false,
  };
  let screen: HTMLElement | undefined;
  let isSubmitting = false;

  root.$on("showLogin", (_event, [lang]) => {
    // The units hold the last user's data, so that another login needs a fresh page.
    if (ovConst.UserInfo.UIN) return void logOut(root);
    const sameLanguage = lang === state.lang || state.lang === "";
    state.lang = lang ?? ovConst.Lang;
    ovService.storage.put(ovConst.storageFields.lang, state.lang);
    // A change of the language has reloaded the settings, and with them the chosen server.
    if (screen && !screen.hidden) return listServers();
    state.remember = ovConst.LoginInfo.rm;
    if (!screen && sameLanguage && lang !== undefined && state.remember) {
      void logInAgain();
      return;
    }
    showForm();
  });
  root.$on("hideLogin", () => {
    if (root.loginFormHidden) return;
    resetUserActivity();
    if (screen) screen.hidden = true;
    root.loginFormHidden = true;
  });
  root.$on("enableLogin", () => {
    if (!root.loginFormHidden) focusField();
  });
  root.$on("addServerHostToList", (_event, [servers]) => {
    for (const server of Object.values(servers)) manager().addServerInfo(server);
    if (screen) listServers();
  });

  function showForm(): void {
    if (!screen) {
      screen = document.createElement("main");
      screen.id = "Login";
      screen.className = "ov-login";
      document.body.append(screen);
    }
    state.login ||= ovConst.LoginInfo.login;
    // The chat of an ended session must not be readable or reachable behind the form.
    root.$broadcast("hideChatWrapper");
    screen.hidden = false;
    root.loginFormHidden = false;
    listServers();
    focusField();
    // Runs after the form has been painted. The timeout is for a hidden window, which never paints.
    requestIdleCallback(() => void sessionUnits(), { timeout: 500 });
  }

  function focusField(): void {
    const first: LoginField = state.page === "register" ? "regLogin" : state.login ? "password" : "login";
    // A window or an error that has opened meanwhile may need the focus itself.
    focusSoon(() => (isPageCovered() || isConfirmationOpen() ? null : inputOf(first)), 10);
  }

  /** Logs in without the form. The host has the stored credentials. */
  async function logInAgain(): Promise<void> {
    root.loginFormHidden = true;
    await sessionUnits();
    setTimeout(repeatLogin, 10, root);
  }

  const draw = scheduleDraw(() => {
    if (screen) drawLogin(screen, state, actions);
  });

  const actions = {
    change(part: Partial<LoginState>): void {
      Object.assign(state, part);
      for (const name of Object.keys(part)) state.wrong.delete(name as LoginField);
      const typed = part.password ?? part.regPassword;
      if (typed) state.keyboard = keyboardOf(typed) ?? state.keyboard;
      draw();
    },
    choosePage(page: LoginState["page"]): void {
      actions.change({ page });
      // Keyboard users who move through the tabs keep the focus there.
      if (!document.activeElement?.matches(":focus-visible")) focusField();
    },
    async submit(): Promise<void> {
      // A second click before the page is locked would send the same request again.
      if (isSubmitting || session.phase !== "out") return;
      isSubmitting = true;
      // Errors from the other page or from an earlier attempt no longer apply.
      state.wrong.clear();
      await (state.page === "enter" ? enter() : register()).finally(() => {
        isSubmitting = false;
      });
    },
    key(field: LoginField, event: KeyboardEvent): void {
      const capsLock = event.getModifierState?.("CapsLock") ?? false;
      if (capsLock !== state.capsLock) actions.change({ capsLock });
      if (field === "regLogin" && restrictedSymbols.includes(event.key)) event.preventDefault();
      if (event.key !== "Enter") return;
      event.preventDefault();
      if (event.ctrlKey || event.shiftKey || event.altKey) return;
      if (field === "login" && !state.password) inputOf("password")?.focus();
      else actions.submit();
    },
    chooseServer(id: string): void {
      manager().setCurrentServerByID(id);
      actions.change({ server: id });
    },
    async openServers(): Promise<void> {
      await sessionUnits();
      root.$broadcast("showServerManager", [showForm]);
    },
    chooseLanguage(lang: string): void {
      root.$broadcast("ChangLanguage", ovService.detectLang(lang));
      focusField();
    },
  };

  async function enter(): Promise<void> {
    const login = state.login.trim().replace("\\", "/");
    const domainLogin = login.includes("/");
    remember(state.login);
    if (!login) state.wrong.add("login");
    if (domainLogin && !state.password.trim()) state.wrong.add("password");
    if (state.wrong.size) return refuse();
    const servPwd = await serverPassword();
    if (servPwd === undefined) return;
    await sessionUnits();
    Object.assign(ovConst.LoginInfo, { pwd: state.password, servPwd });
    root.SendCMDToServer([ovConst.lockInterface, CMD.Login, login, state.password, servPwd, ovConst.LoginInfo.rm]);
  }

  async function register(): Promise<void> {
    const login = state.regLogin.trim();
    if (!login || [...restrictedSymbols].some((symbol) => login.includes(symbol))) state.wrong.add("regLogin");
    if (!state.regPassword) state.wrong.add("regPassword");
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(state.regEmail.trim())) state.wrong.add("regEmail");
    if (state.wrong.size) return draw();
    remember(login);
    const servPwd = await serverPassword();
    if (servPwd === undefined) return;
    await sessionUnits();
    const { regPassword, regEmail } = state;
    const { rm } = ovConst.LoginInfo;
    root.SendCMDToServer([ovConst.lockInterface, CMD.Register, login, regPassword, servPwd, rm, regEmail.trim(), 0]);
  }

  function remember(login: string): void {
    Object.assign(ovConst.LoginInfo, { login, rm: state.remember });
  }

  function refuse(): void {
    toast(text("login.invalid"), "error", ovConst.errMessageExpire);
    draw();
  }

  /**
   * Returns the password of the chosen server, and asks the user for it if it is required but unknown. Returns
   * undefined if the login should stop.
   */
  async function serverPassword(): Promise<string | undefined> {
    const server = manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "");
    if (!server) {
      if (await askConfirmation({ message: text("server.choose"), confirm: text("ok") })) await actions.openServers();
      return;
    }
    if (server.ServPass !== true) return server.ServPass || "";
    const typed = await askText({
      label: text("server.password"),
      secret: true,
      confirm: text("ok"),
      cancel: text("cancel"),
    });
    if (typed === null) return;
    manager().addServerInfo({ ...server, ServPass: typed });
    return typed;
  }

  function listServers(): void {
    const { servers, chosen } = serverChoices(root, state.server);
    Object.assign(state, { servers, server: chosen });
    draw();
  }

  function manager() {
    return root.UNIT.ctrlServersManager;
  }

  const { WrongPassword, WrongServerVersion } = CMD.Errors;
  const wrongServerPassword = 80;
  const forgetPassword = () => {
    const { login, pwd } = ovConst.LoginInfo;
    ovService.SaveSessionSettings(login);
    Object.assign(ovConst.LoginInfo, { pwd: "", servPwd: "", rm: false });
    state.remember = false;
    // Runs again when the error message is closed. By then the user may have typed the next password, which must stay.
    if (pwd) state.password = "";
    // After a session, the form opens in a fresh page once the error is closed.
    if (!ovConst.UserInfo.UIN) showForm();
    return undefined;
  };
  root.ErrorActions[WrongPassword] = forgetPassword;
  root.ErrorActions[WrongServerVersion] = forgetPassword;
  root.ErrorActions[wrongServerPassword] = () => {
    const server = manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "");
    // The next login asks for the server's password instead of failing with the same one.
    if (server) manager().addServerInfo({ ...server, ServPass: true });
    return forgetPassword();
  };
}

function inputOf(field: LoginField): HTMLElement | null {
  return document.querySelector(`#${field}Field input`);
}

/** Returns the keyboard layout of the last letter, if it is known. */
function keyboardOf(typed: string): string | undefined {
  const last = typed.slice(-1);
  if (/[a-z]/i.test(last)) return "EN";
  if (/[їієґ]/i.test(last)) return "UA";
  if (/[а-яё]/i.test(last)) return "RU";
  return;
}
