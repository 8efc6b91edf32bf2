import type { ServerEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { session } from "../../service/session.ts";
import { focusSoon } from "../../ui/focusSoon.ts";
import { askConfirmation, askText, toast } from "../../ui/overlays.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { words } from "../../ui/texts.ts";
import { isPageCovered } from "../../ui/unsolicited.ts";
import { resetUserActivity } from "../../ui/userActivity.ts";
import { repeatLogin } from "../main/keepAlive.ts";
import { serverChoices } from "../serverManager/serverChoices.ts";
import { drawLogin, type LoginField, type LoginState } from "./view.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Brings the login form up. With a language a login that is remembered needs none. */
    showLogin(lang?: string): void;
    hideLogin(): void;
    /** The user has read why he is not logged in. */
    enableLogin(): void;
    /** Servers that the host knows or found. */
    addServerHostToList(servers: Record<string, ServerEntry>): void;
  }
}

/** What a login chosen at registration may not contain. */
const restrictedSymbols = '"/\\[]:;|=,+*?<>';

/** The first screen: who logs in, to which server, in which language. The login itself waits for the session's units. */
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
    const sameLanguage = lang === state.lang || state.lang === "";
    state.lang = lang ?? ovConst.Lang;
    ovService.storage.put(ovConst.storageFields.lang, state.lang);
    // With the language the settings were loaded anew, and with them the server.
    if (screen && !screen.hidden) return listServers();
    state.remember = ovConst.LoginInfo.rm;
    if (!screen && sameLanguage && lang !== undefined && state.remember) {
      void logInAgain();
      return;
    }
    showForm();
  });
  root.$on("hideLogin", () => {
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
    // What an ended session has left must not be read or reached behind the form.
    root.$broadcast("hideChatWrapper");
    screen.hidden = false;
    root.loginFormHidden = false;
    listServers();
    focusField();
    // After it was painted. A hidden window paints nothing.
    requestIdleCallback(() => void sessionUnits(), { timeout: 500 });
  }

  function focusField(): void {
    const first: LoginField = state.page === "register" ? "regLogin" : state.login ? "password" : "login";
    // A window may come up meanwhile, which wants the focus for a field of its own.
    focusSoon(() => (isPageCovered() ? null : inputOf(first)), 10);
  }

  /** A remembered login needs no form; the host holds what stands for the password. */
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
      // Whoever goes through the tabs with the keys stays there.
      if (!document.activeElement?.matches(":focus-visible")) focusField();
    },
    async submit(): Promise<void> {
      // A second click before the page is covered would ask for the same name again.
      if (isSubmitting || session.phase !== "out") return;
      isSubmitting = true;
      // What was wrong on the other page, or with another login, says nothing about this one.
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
    toast(ovService.Lang(7), "error", ovConst.errMessageExpire);
    draw();
  }

  /** The chosen server's own password, asked for when it wants one that nobody typed yet; undefined to stop the login. */
  async function serverPassword(): Promise<string | undefined> {
    const server = manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "");
    if (!server) {
      if (await askConfirmation({ message: ovService.Lang(530), confirm: words.ok })) await actions.openServers();
      return;
    }
    if (server.ServPass !== true) return server.ServPass || "";
    const typed = await askText({
      label: ovService.Lang(3),
      secret: true,
      confirm: words.ok,
      cancel: words.cancel,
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
    // This runs again when the message is closed, and the next password may be under way by then.
    if (pwd) state.password = "";
    showForm();
    return undefined;
  };
  root.ErrorActions[WrongPassword] = forgetPassword;
  root.ErrorActions[WrongServerVersion] = forgetPassword;
  root.ErrorActions[wrongServerPassword] = () => {
    const server = manager().getServerInfoByID(ovConst.ServerInfo.ID ?? "");
    // The next login asks for it, instead of failing with the same one.
    if (server) manager().addServerInfo({ ...server, ServPass: true });
    return forgetPassword();
  };
}

function inputOf(field: LoginField): HTMLElement | null {
  return document.querySelector(`#${field}Field input`);
}

/** Which keyboard the last letter came from. */
function keyboardOf(typed: string): string | undefined {
  const last = typed.slice(-1);
  if (/[a-z]/i.test(last)) return "EN";
  if (/[їієґ]/i.test(last)) return "UA";
  if (/[а-яё]/i.test(last)) return "RU";
  return;
}
