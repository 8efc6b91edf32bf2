import { html, nothing, render } from "lit";
import type { PluginManagerRow } from "../../../modules/cmd/pluginRecords.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { askPluginHost, debug } from "../../service/plugins/hostChannel.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, panelHead, toolButton } from "../../ui/elements.ts";
import { trusted } from "../../ui/markup.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { repeat } from "../../ui/repeat.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text, words } from "../../ui/texts.ts";
import { type CardActions, pluginCardView } from "./card.ts";
import { showDiagnostics } from "./diagnostics.ts";

/** Plugins change their state by themselves, often several times in a row. */
const settleTime = 200;

/** The page that installs plugins, switches them and tells how they do. */
export function createView(root: RootScope): View<"PluginManager"> {
  let place: HTMLElement | undefined;
  let rows: PluginManagerRow[] | undefined;
  let failure = "";
  /** Plugins that are being changed; "" for a new one. */
  const busy = new Set<string>();
  let settling: ReturnType<typeof setTimeout> | undefined;

  const draw = scheduleDraw(() => {
    if (!place) return;
    const install = html`<vaadin-button
      id="installPlugin"
      theme="primary small"
      ?disabled=${busy.has("")}
      @click=${() => work("", installPlugin)}
    >
      ${icon("plus")} ${ovService.Lang(1084)}
    </vaadin-button>`;
    const power = html`<span class="ov-plugins-power">${text("plugins.power")}</span>`;
    const close = toolButton({
      icon: "times",
      label: words.close,
      run: () => root.leavePage(),
    });
    render(
      html`<div class="ov-panel">
        ${panelHead(ovService.Lang(1083), power, install, close)}
        <div class="ov-plugins">${content()}</div>
      </div>`,
      place,
    );
  });

  function content() {
    if (failure) return emptyState("chain-broken", text("view.failed"), failure);
    if (!rows) return nothing;
    if (!rows.length) return emptyState("plug", ovService.Lang(1096));
    return repeat(
      rows,
      ({ id }) => id,
      (row) => pluginCardView(row, busy.has(row.id), actions),
    );
  }

  async function refresh(): Promise<void> {
    try {
      rows = await askPluginHost("manager.list", {});
      failure = "";
    } catch (reason) {
      failure = (reason as Error).message;
    }
    draw();
  }

  /** Does one thing with a plugin at a time, tells what went wrong, and shows how things stand then. */
  async function work(id: string, act: () => Promise<unknown>): Promise<void> {
    if (busy.has(id)) return;
    busy.add(id);
    draw();
    try {
      await act();
    } catch (reason) {
      const { message } = reason as Error;
      console.error(`[plugins] manager: ${id || "install"} failed — ${message}`);
      toast(message, "error");
    }
    busy.delete(id);
    await refresh();
  }

  async function installPlugin(): Promise<void> {
    debug("[plugins] manager: install picker");
    const row = await askPluginHost("manager.pickAndInstall", {});
    if (!row?.requiresReload) return;
    console.log(`[plugins] manager: ${row.id} requires client reload`);
    // The list is not to wait for the answer.
    void ovService.reloadClientDialog(question(1107, row));
  }

  /** The switch stays where the user has put it until it is known how things stand. */
  function change(row: PluginManagerRow, now: Partial<PluginManagerRow>, act: () => Promise<unknown>): void {
    Object.assign(row, now);
    void work(row.id, act);
  }

  const actions: CardActions = {
    enable: (row, enabled) =>
      change(row, { enabled }, () => askPluginHost("manager.enable", { id: row.id, enabled, lang: ovConst.Lang })),
    keepAlive: (row, keepAlive) =>
      change(row, { keepAlive }, () => askPluginHost("manager.keepAlive", { id: row.id, keepAlive })),
    check: ({ id }) => work(id, () => askPluginHost("manager.check", { id })),
    settings: ({ id }) => void root.$broadcast("pluginClient.openSettings", [id, (reason) => toast(reason, "error")]),
    diagnose: ({ id }) => work(id, async () => showDiagnostics(await askPluginHost("manager.collect", { id }))),
    async remove(row) {
      const { id } = row;
      const answers = { confirm: ovService.Lang(1085), cancel: words.cancel, danger: true };
      if (await askConfirmation({ message: question(1106, row), ...answers })) {
        await work(id, () => askPluginHost("manager.remove", { id }));
      }
    },
  };

  root.$on("pluginClient.health", () => {
    clearTimeout(settling);
    if (place) settling = setTimeout(refresh, settleTime);
  });

  return {
    show(element) {
      place = element;
      void refresh();
    },
    hide() {
      place = undefined;
    },
  };
}

/** A numbered question about a plugin, whose name may hold anything. */
const question = (number: 1106 | 1107, { id, name }: PluginManagerRow): string =>
  ovService.myReplace(plainText(trusted(ovService.Lang(number))), [name || id]);
