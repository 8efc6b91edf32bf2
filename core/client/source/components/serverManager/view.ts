import "@vaadin/button";
import "@vaadin/checkbox";
import "@vaadin/password-field";
import "@vaadin/text-field";
import { html, nothing, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { type Content, emptyState, formRow, icon, itemContent, toolButton } from "../../ui/elements.ts";
import type { WindowContent } from "../../ui/pageWindow.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import type { ServerChoice } from "./serverChoices.ts";

/** The fields of a server, as typed. */
export interface ServerForm {
  servHost: string;
  servPort: string;
  altServHost: string;
  altServPort: string;
  servName: string;
  servPass: string;
  servSSL: boolean;
}
type FieldName = Exclude<keyof ServerForm, "servSSL">;

export interface ManagerState {
  servers: ServerChoice[];
  chosen: string;
  /** The server that is being edited. While it is undefined, the list is shown. */
  form?: ServerForm | undefined;
  isNew: boolean;
  /** Fields with an invalid value. */
  wrong: ReadonlySet<FieldName>;
  /** Result of the last connection test. */
  result?: { text: string; isGood: boolean } | undefined;
}

export interface ManagerActions {
  choose(id: string): void;
  add(): void;
  edit(): void;
  remove(): void;
  close(): void;
  change(part: Partial<ServerForm>): void;
  test(): void;
  save(): void;
  cancel(): void;
}

export function managerContent(state: ManagerState, actions: ManagerActions): WindowContent {
  return state.form ? serverForm(state.form, state, actions) : serverList(state, actions);
}

function serverList({ servers, chosen }: ManagerState, actions: ManagerActions): WindowContent {
  const row = ({ id, name, address, isSaved }: ServerChoice) => html`<div
    class="ov-item"
    role="option"
    id="server-${id}"
    aria-selected=${id === chosen}
    tabindex=${id === chosen ? 0 : -1}
    @click=${() => actions.choose(id)}
    @dblclick=${actions.close}
  >
    ${itemContent({
      picture: html`<span class="ov-server ${isSaved ? "green" : "linkColor"}">${icon(isSaved ? "server" : "wifi")}</span>`,
      title: name || address,
      line: isSaved ? address : html`${address} · ${text("server.found")}`,
    })}
  </div>`;
  return {
    title: text("server.manager"),
    tools: toolButton({ icon: "times", label: text("server.closeManager"), run: actions.close }),
    body: html`<div
      id="loginSelectServerServerManager"
      class="ov-servers"
      role="listbox"
      aria-label=${text("server.manager")}
      @keydown=${rowKeys}
    >
      ${servers.length ? servers.map(row) : emptyState("server", text("server.none"))}
    </div>`,
    buttons: html`${button("addServer", text("add"), actions.add)}
      ${button("addBtnServerManager", text("change"), actions.edit, !servers.length)}
      ${button("delBtnServerManager", text("delete"), actions.remove, !servers.length)}
      <span class="ov-space"></span>
      <vaadin-button id="applyServerBtnServerManager" theme="primary" @click=${actions.close}>
        ${icon("check")} ${text("ok")}
      </vaadin-button>`,
  };
}

function serverForm(form: ServerForm, { isNew, wrong, result }: ManagerState, actions: ManagerActions): WindowContent {
  const field = (name: FieldName, label: string, refused = "") => html`<vaadin-text-field
    id=${name}
    .label=${label}
    .value=${live(form[name])}
    .invalid=${live(wrong.has(name))}
    .errorMessage=${refused}
    manual-validation
    @input=${(event: Event) => actions.change({ [name]: (event.target as HTMLInputElement).value })}
  ></vaadin-text-field>`;
  return {
    title: text(isNew ? "server.adding" : "server.changing"),
    body: html`${address(field("servHost", text("server.host"), text("server.invalidHost")), field("servPort", text("server.port"), text("server.invalidPort")))}
      ${address(field("altServHost", text("server.altHost")), field("altServPort", text("server.port")))}
      ${field("servName", text("server.name"))}
      <vaadin-password-field
        id="servPass"
        .label=${text("server.password")}
        .value=${live(form.servPass)}
        autocomplete="off"
        @input=${(event: Event) => actions.change({ servPass: (event.target as HTMLInputElement).value })}
      ></vaadin-password-field>
      <vaadin-checkbox
        id="servSSL"
        .label=${text("server.encrypt")}
        .checked=${live(form.servSSL)}
        @change=${(event: Event) => actions.change({ servSSL: (event.target as HTMLInputElement).checked })}
      ></vaadin-checkbox>
      <div id="logResult" role="status" class=${result?.isGood ? "green" : "ov-failure"} ?hidden=${!result}>
        ${result?.text ?? nothing}
      </div>`,
    buttons: html`<vaadin-button id="checkConnectServerManager" theme="tertiary" @click=${actions.test}>
        ${icon("bolt")} ${text("server.test")}
      </vaadin-button>
      <span class="ov-space"></span>
      <vaadin-button @click=${actions.cancel}>${text("cancel")}</vaadin-button>
      <vaadin-button id="saveServerServerManager" theme="primary" @click=${actions.save}>${text("save")}</vaadin-button>`,
  };
}

const address = (host: Content, port: Content) => html`<div class="ov-server-address">${formRow(host, port)}</div>`;

function button(id: string, label: string, run: () => void, disabled = false): TemplateResult {
  return html`<vaadin-button id=${id} theme="tertiary" ?disabled=${disabled} @click=${run}>${label}</vaadin-button>`;
}
