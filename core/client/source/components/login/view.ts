import { html, nothing, render, type TemplateResult } from "lit";
import { formRow, icon, toolButton } from "../../ui/elements.ts";
import { checkbox, selectField, tabs, textField } from "../../ui/fields.ts";
import { text } from "../../ui/texts.ts";
import type { ServerChoice } from "../serverManager/serverChoices.ts";

/** Everything that the login screen shows. It is redrawn after each change. */
export interface LoginState {
  page: "enter" | "register";
  lang: string;
  login: string;
  password: string;
  regLogin: string;
  regPassword: string;
  regEmail: string;
  remember: boolean;
  servers: ServerChoice[];
  server: string;
  capsLock: boolean;
  /** Keyboard layout of the last letter in the password. */
  keyboard: string;
  /** Fields with a refused value. */
  wrong: Set<LoginField>;
  help: boolean;
}
export type LoginField = "login" | "password" | "regLogin" | "regPassword" | "regEmail";

interface LoginActions {
  change(part: Partial<LoginState>): void;
  choosePage(page: LoginState["page"]): void;
  submit(): void;
  key(field: LoginField, event: KeyboardEvent): void;
  chooseServer(id: string): void;
  openServers(): void;
  chooseLanguage(lang: string): void;
}

const languages = { en: "english", uk: "українська", ru: "русский" };

export function drawLogin(host: HTMLElement, state: LoginState, actions: LoginActions): void {
  const registering = state.page === "register";
  render(
    html`<form
        class="ov-login-card"
        @submit=${(event: Event) => {
          event.preventDefault();
          actions.submit();
        }}
      >
        <img class="ov-login-logo" src="modules/images/logo.svg" alt="" />
        <h1>Orvane</h1>
        ${tabs([text("enter"), text("login.register")], registering ? 1 : 0, (index) =>
          actions.choosePage(index === 1 ? "register" : "enter"),
        )}
        <div class="ov-form">
          ${registering ? registerFields(state, actions) : enterFields(state, actions)}
          ${serverRow(state, actions)}
          ${checkbox("rememberField", text("login.automatic"), state.remember, (remember) => actions.change({ remember }))}
          <button id="loginBtn" class="ov-primary">${text("ok")}</button>
        </div>
      </form>
      <nav id="loginLang" class="ov-login-languages">
        ${Object.entries(languages).map(
          ([code, name]) =>
            html`<button type="button" lang=${code} aria-pressed=${code === state.lang} @click=${() => actions.chooseLanguage(code)}>
              ${name}
            </button>`,
        )}
      </nav>`,
    host,
  );
}

function enterFields(state: LoginState, actions: LoginActions): TemplateResult {
  // The help button is next to the login field, but the Tab key moves from the login to the password first.
  return html`<div class="ov-login-fields">
    ${field("login", text("login.name"), text("login.empty"), state, actions)}
    ${state.help ? html`<p class="ov-login-help">${icon("info-circle")}<span>${stripTags(text("login.help"))}</span></p>` : nothing}
    ${field("password", text("password"), text("login.empty"), state, actions)}
    ${toolButton({
      icon: "question-circle-o",
      label: text("login.whatLogin"),
      pressed: state.help,
      run: () => actions.change({ help: !state.help }),
    })}
  </div>`;
}

function registerFields(state: LoginState, actions: LoginActions): TemplateResult {
  const notEmail = state.regEmail ? text("login.notEmail") : text("login.empty");
  return html`${field("regLogin", text("register.name"), text("register.invalidName"), state, actions)}
  ${field("regPassword", text("password"), text("login.empty"), state, actions)}
  ${field("regEmail", text("register.email"), notEmail, state, actions)}`;
}

function serverRow({ servers, server }: LoginState, actions: LoginActions): TemplateResult {
  const id = "loginSelectServerLogin";
  const choices = servers.map(({ id, label, isSaved }) => ({
    value: id,
    label,
    kind: isSaved ? "green" : "linkColor",
  }));
  return formRow(
    servers.length
      ? selectField({ id, label: text("server.name"), choices, value: server, choose: actions.chooseServer })
      : html`<button type="button" id=${id} class="ov-select" @click=${actions.openServers}>${text("server.noneFound")}</button>`,
    toolButton({ icon: "cog", label: text("server.configure"), id: "toggleServerInfo", run: actions.openServers }),
  );
}

function field(
  name: LoginField,
  label: string,
  refused: string,
  state: LoginState,
  actions: LoginActions,
): TemplateResult {
  const isSecret = name === "password" || name === "regPassword";
  return textField({
    id: `${name}Field`,
    label,
    value: state[name],
    refused: state.wrong.has(name) ? refused : undefined,
    secret: isSecret,
    mark: isSecret
      ? html`<span class="ov-login-keys">${state.capsLock ? html`<b>CAPS</b>` : nothing}${state.keyboard}</span>`
      : nothing,
    change: (value) => actions.change({ [name]: value }),
    key: (event) => actions.key(name, event),
  });
}

/** Turns `<br>` tags into line breaks and removes all others. */
function stripTags(markup: string): string {
  return markup.replace(/<br\s*\/?>/gi, "\n").replace(/<[^>]*>/g, "");
}
