import "@vaadin/button";
import "@vaadin/checkbox";
import "@vaadin/password-field";
import "@vaadin/select";
import "@vaadin/tabs";
import "@vaadin/text-field";
import type { PasswordField } from "@vaadin/password-field";
import type { SelectItem } from "@vaadin/select";
import type { TextField } from "@vaadin/text-field";
import { html, nothing, render, type TemplateResult } from "lit";
import { guard } from "lit/directives/guard.js";
import { live } from "lit/directives/live.js";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { formRow, icon, toolButton } from "../../ui/pieces.ts";
import { text } from "../../ui/texts.ts";
import type { ServerChoice } from "../serverManager/serverChoices.ts";

/** Everything that the login screen shows. The view is drawn anew from it after each change. */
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
  /** Language of the last letter typed into the password. */
  keyboard: string;
  /** Fields whose text was refused. */
  wrong: Set<LoginField>;
  help: boolean;
}
export type LoginField = "login" | "password" | "regLogin" | "regPassword" | "regEmail";

interface LoginActions {
  change(part: Partial<LoginState>): void;
  submit(): void;
  key(event: KeyboardEvent): void;
  chooseServer(id: string): void;
  openServers(): void;
  chooseLanguage(lang: string): void;
}

const languages = { en: "english", uk: "українська", ru: "русский" };

export function drawLogin(host: HTMLElement, state: LoginState, actions: LoginActions): void {
  const registering = state.page === "register";
  render(
    html`<form class="ov-login-card" @submit=${(event: Event) => event.preventDefault()}>
        <img class="ov-login-logo" src="modules/images/logo.svg" alt="" />
        <h1>Orvane</h1>
        <vaadin-tabs
          .selected=${registering ? 1 : 0}
          @selected-changed=${(event: CustomEvent<{ value: number }>) =>
            actions.change({ page: event.detail.value === 1 ? "register" : "enter" })}
        >
          <vaadin-tab>${ovService.Lang(5)}</vaadin-tab><vaadin-tab>${ovService.Lang(55)}</vaadin-tab>
        </vaadin-tabs>
        <div class="ov-form">
          ${registering ? registerFields(state, actions) : enterFields(state, actions)}
          ${serverRow(state, actions)}
          <vaadin-checkbox
            id="rememberField"
            .label=${ovService.Lang(533)}
            .checked=${state.remember}
            @change=${(event: Event) => actions.change({ remember: (event.target as HTMLInputElement).checked })}
          ></vaadin-checkbox>
          <vaadin-button id="loginBtn" theme="primary" @click=${actions.submit}>${ovService.Lang(13)}</vaadin-button>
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
  // The help stands beside the login, but the Tab key leads from the login to the password.
  return html`<div class="ov-login-fields">
    ${field("login", "loginField", ovService.Lang(1), ovService.Lang(66), state, actions, "username")}
    ${state.help ? html`<p class="ov-login-help">${icon("info-circle")}<span>${plain(ovService.Lang(175))}</span></p>` : nothing}
    ${password("password", "passwordField", ovService.Lang(2), state, actions, "current-password")}
    ${toolButton({
      icon: "question-circle-o",
      label: text("login.whatLogin"),
      pressed: state.help,
      run: () => actions.change({ help: !state.help }),
    })}
  </div>`;
}

function registerFields(state: LoginState, actions: LoginActions): TemplateResult {
  return html`${field("regLogin", "regLoginField", ovService.Lang(56), ovService.Lang(581), state, actions, "username")}
  ${password("regPassword", "regPasswordField", ovService.Lang(58), state, actions, "new-password")}
  ${field("regEmail", "regEmailField", ovService.Lang(59), state.regEmail ? text("login.notEmail") : ovService.Lang(66), state, actions, "email")}`;
}

function serverRow(state: LoginState, actions: LoginActions): TemplateResult {
  return formRow(
    html`<vaadin-select
      id="loginSelectServerLogin"
      placeholder=${ovService.Lang(515)}
      .items=${guard([state.servers], () => state.servers.map(choiceItem))}
      .value=${live(state.server)}
      @click=${() => state.servers.length || actions.openServers()}
      @change=${(event: Event) => actions.chooseServer((event.target as HTMLInputElement).value)}
    ></vaadin-select>`,
    toolButton({ icon: "cog", label: ovService.Lang(516), id: "toggleServerInfo", run: actions.openServers }),
  );
}

function choiceItem({ id, label, isSaved }: ServerChoice): SelectItem {
  return { value: id, label, className: isSaved ? "green" : "linkColor" };
}

function field(
  name: LoginField,
  id: string,
  label: string,
  refused: string,
  state: LoginState,
  actions: LoginActions,
  autocomplete: string,
): TemplateResult {
  return html`<vaadin-text-field
    id=${id}
    .label=${label}
    .value=${live(state[name as "login"])}
    .invalid=${live(state.wrong.has(name))}
    .errorMessage=${refused}
    autocomplete=${autocomplete}
    manual-validation
    @input=${(event: Event) => actions.change({ [name]: (event.target as TextField).value })}
    @keydown=${actions.key}
  ></vaadin-text-field>`;
}

function password(
  name: LoginField,
  id: string,
  label: string,
  state: LoginState,
  actions: LoginActions,
  autocomplete: string,
): TemplateResult {
  return html`<vaadin-password-field
    id=${id}
    .label=${label}
    .value=${live(state[name as "password"])}
    .invalid=${live(state.wrong.has(name))}
    .errorMessage=${ovService.Lang(66)}
    autocomplete=${autocomplete}
    manual-validation
    @input=${(event: Event) => actions.change({ [name]: (event.target as PasswordField).value })}
    @keydown=${actions.key}
  >
    <span slot="suffix" class="ov-login-keys">
      ${state.capsLock ? html`<b>CAPS</b>` : nothing}${state.keyboard}
    </span>
  </vaadin-password-field>`;
}

/** The help text is written with line breaks as tags. */
function plain(markup: string): string {
  return markup.replace(/<br\s*\/?>/gi, "\n").replace(/<[^>]*>/g, "");
}
