import { html } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { focusSoon } from "../../ui/focusSoon.ts";
import { fillMarkup } from "../../ui/markup.ts";
import { askConfirmation } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { savedServers } from "./savedServers.ts";
import { serverChoices } from "./serverChoices.ts";
import { type ManagerActions, type ManagerState, managerContent, type ServerForm } from "./view.ts";

declare module "../../service/views.ts" {
  interface ViewParameters {
    /** Called when the window closes. From then on, the server that was chosen there is the current one. */
    ServerManager: () => void;
  }
}

const defaultPort = "2004";
const emptyForm: ServerForm = {
  servHost: "",
  servPort: defaultPort,
  altServHost: "",
  altServPort: defaultPort,
  servName: "",
  servPass: "",
  servSSL: false,
};

/** The window in which users manage their list of chat servers. */
export function serverManagerController(root: RootScope): void {
  const { save, remove } = savedServers(root);
  const state: ManagerState = { servers: [], chosen: "", isNew: false, wrong: new Set() };
  let dialog: PageWindow | undefined;
  let onClosed: (() => void) | undefined;

  const manager = () => root.UNIT.ctrlServersManager;
  const draw = scheduleDraw(() => dialog?.draw(managerContent(state, actions)));
  const focus = (id: string) => focusSoon(() => document.getElementById(id), 100);

  function list(): void {
    Object.assign(state, serverChoices(root));
    draw();
  }

  root.$on("showServerManager", (_event, [closed]) => {
    onClosed = closed;
    state.form = undefined;
    dialog ??= new PageWindow({
      id: "ServerManager",
      width: 420,
      leave: () => (state.form ? actions.cancel() : actions.close()),
      submit: () => actions.save(),
    });
    list();
    focus("applyServerBtnServerManager");
    askHost(CMD.ce_get_server_list).then((servers) => root.$broadcast("addServerHostToList", [servers]));
  });
  // The login screen has already added these servers to the list.
  root.$on("addServerHostToList", () => {
    if (dialog) list();
  });

  const actions: ManagerActions = {
    choose(id) {
      manager().setCurrentServerByID(id);
      list();
      focus("applyServerBtnServerManager");
    },
    add: () => open({ ...emptyForm }, true),
    edit() {
      const server = manager().getServerInfoByID(state.chosen);
      if (!server) return;
      const { ServHost, Port, AltHost, AltPort, ServName, ServPass, Secured } = server;
      open(
        {
          servHost: ServHost,
          servPort: String(Port || defaultPort),
          altServHost: AltHost ?? "",
          altServPort: String(AltPort || defaultPort),
          servName: ServName ?? "",
          servPass: typeof ServPass === "string" ? ServPass : "",
          servSSL: ovService.convertIntToBool(Secured),
        },
        false,
      );
    },
    async remove() {
      const server = state.servers.find(({ id }) => id === state.chosen);
      if (!server) return;
      const question = fillMarkup(text("server.askDelete"), server.label).text;
      const confirmed = await askConfirmation({
        message: html`${unsafeHTML(question)}`,
        confirm: text("delete"),
        cancel: text("cancel"),
        danger: true,
      });
      if (!confirmed) return;
      const entry = manager().getServerInfoByID(server.id);
      try {
        if (entry) await remove(entry);
      } catch (failure) {
        return showError(text("server.notDeleted"), failure);
      }
      manager().setCurrentServerByID(null);
      list();
      // If no server is left, the focused button has been disabled.
      focus("applyServerBtnServerManager");
    },
    close() {
      dialog?.close();
      dialog = undefined;
      onClosed?.();
    },
    change(part) {
      Object.assign(state.form ?? {}, part);
      state.wrong = new Set([...state.wrong].filter((name) => !(name in part)));
      draw();
    },
    async test() {
      const form = checkedForm();
      if (!form) return;
      root.$broadcast("lockInterface");
      try {
        await askHost(CMD.ce_test_server_ip, hostOf(form), portOf(form.servPort));
        state.result = { text: text("server.works"), isGood: true };
      } catch (failure) {
        state.result = { text: `Error: ${(failure as Error).message}`, isGood: false };
      }
      root.$broadcast("hidelockInterface");
      draw();
    },
    async save() {
      const form = checkedForm();
      if (!form) return;
      const known = state.isNew ? undefined : manager().getServerInfoByID(state.chosen);
      const server = {
        ...known,
        ServHost: hostOf(form),
        Port: portOf(form.servPort),
        AltHost: form.altServHost.trim(),
        AltPort: form.altServPort.trim(),
        ServName: form.servName.trim(),
        ServPass: form.servPass.trim(),
        Secured: form.servSSL,
      };
      try {
        manager().setCurrentServerByID((await save(server)).ID);
      } catch (failure) {
        return showError(text("server.notSaved"), failure);
      }
      actions.cancel();
    },
    cancel() {
      state.form = undefined;
      list();
      focus("applyServerBtnServerManager");
    },
  };

  async function showError(title: string, failure: unknown): Promise<void> {
    await askConfirmation({ title, message: (failure as Error).message, confirm: text("ok") });
  }

  function open(form: ServerForm, isNew: boolean): void {
    Object.assign(state, { form, isNew, wrong: new Set(), result: undefined });
    draw();
    focus("servHost");
  }

  /** Returns the form if it is valid. Otherwise, marks the invalid fields. */
  function checkedForm(): ServerForm | undefined {
    const { form } = state;
    if (!form) return;
    const wrong = new Set<"servHost" | "servPort">();
    const host = hostOf(form);
    if (!host || !ovService.isValidHostName(host)) wrong.add("servHost");
    if (!/^\d+$/.test(form.servPort.trim())) wrong.add("servPort");
    state.wrong = wrong;
    state.result = undefined;
    draw();
    return wrong.size ? undefined : form;
  }
}

function hostOf({ servHost }: ServerForm): string {
  return servHost.trim().toLowerCase();
}

function portOf(typed: string): number {
  const port = Number.parseInt(typed, 10);
  return port > 0 && port <= 65_535 ? port : Number(defaultPort);
}
