import { html, nothing, render } from "lit";
import type { PluginManagerRow } from "../../../modules/cmd/pluginRecords.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { askPluginHost, debug } from "../../service/plugins/hostChannel.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, panelHead, toolButton } from "../../ui/elements.ts";
import { runAsResult, runUnsolicited } from "../../ui/keyboardFocus.ts";
import { trusted } from "../../ui/markup.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { repeat } from "../../ui/repeat.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { type CardActions, pluginCardView } from "./card.ts";
import { showDiagnostics } from "./diagnostics.ts";

/** Debounces the refresh, as plugins often change their state several times in a row. */
const refreshDelayMs = 200;

/** The view that installs plugins, enables or disables them and shows their state. */
export function createView(root: RootScope): View<"PluginManager"> {
  let container: HTMLElement | undefined;
  let rows: PluginManagerRow[] | undefined;
  let failure = "";
  /** IDs of the plugins with an action in progress; "" is an installation. */
  const busy = new Set<string>();
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;

  const draw = scheduleDraw(() => {
    if (!container) return;
    const install = html`<vaadin-button
      id="installPlugin"
      theme="primary small"
      ?disabled=${busy.has("")}
      @click=${() => runAction("", installPlugin)}
    >
      ${icon("plus")} ${text("plugins.install")}
    </vaadin-button>`;
    const power = html`<span class="ov-plugins-power">${text("plugins.power")}</span>`;
    const close = toolButton({
      icon: "times",
      label: text("close"),
      run: () => root.leavePage(),
    });
    render(
      html`<div class="ov-panel">
        ${panelHead(text("plugins.title"), power, install, close)}
        <div class="ov-plugins">${content()}</div>
      </div>`,
      container,
    );
  });

  function content() {
    if (failure) return emptyState("chain-broken", text("view.failed"), failure);
    if (!rows) return nothing;
    if (!rows.length) return emptyState("plug", text("plugins.none"));
    return repeat(
      rows,
      ({ id }) => id,
      (row) => pluginCardView(row, busy.has(row.id), actions),
    );
  }

  async function refresh(): Promise<void> {
    try {
      const present = await askPluginHost("manager.list", {});
      // The list may be older than a change in progress. The plugin's row is refreshed when that is done.
      rows = present.map((row) => rows?.find(({ id }) => id === row.id && busy.has(id)) ?? row);
      failure = "";
    } catch (reason) {
      failure = (reason as Error).message;
    }
    draw();
  }

  /** Runs one action at a time for each plugin, shows its error, and then refreshes the list. */
  async function runAction(id: string, act: () => Promise<unknown>): Promise<void> {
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
    // Not awaited, so that the list is refreshed before the user answers.
    void ovService.reloadClientDialog(question("plugins.askReload", row));
  }

  /** Changes the row at once, so that its checkbox stays as the user has set it until the list is refreshed. */
  function change(row: PluginManagerRow, now: Partial<PluginManagerRow>, act: () => Promise<unknown>): void {
    Object.assign(row, now);
    void runAction(row.id, act);
  }

  const actions: CardActions = {
    enable: (row, enabled) =>
      change(row, { enabled }, () => askPluginHost("manager.enable", { id: row.id, enabled, lang: ovConst.Lang })),
    keepAlive: (row, keepAlive) =>
      change(row, { keepAlive }, () => askPluginHost("manager.keepAlive", { id: row.id, keepAlive })),
    check: ({ id }) => runAction(id, () => askPluginHost("manager.check", { id })),
    settings: ({ id }) => void root.$broadcast("pluginClient.openSettings", [id, (reason) => toast(reason, "error")]),
    diagnose: ({ id }) =>
      runAction(id, async () => {
        const report = await askPluginHost("manager.collect", { id });
        // The plugin may take a while. A user who has left the page, or is writing in a window over it, gets a card.
        const isWaiting = container && !document.activeElement?.matches(":read-write");
        (isWaiting ? runAsResult : runUnsolicited)(() => showDiagnostics(report));
      }),
    async remove(row) {
      const { id } = row;
      const answers = { confirm: text("plugins.remove"), cancel: text("cancel"), danger: true };
      if (await askConfirmation({ message: question("plugins.askRemove", row), ...answers })) {
        await runAction(id, () => askPluginHost("manager.remove", { id }));
      }
    },
  };

  root.$on("pluginClient.health", () => {
    clearTimeout(refreshTimer);
    if (container) refreshTimer = setTimeout(refresh, refreshDelayMs);
  });

  return {
    show(element) {
      container = element;
      void refresh();
    },
    hide() {
      container = undefined;
    },
  };
}

/**
 * Returns a question about a plugin. The name is inserted after the markup has been removed, as it may contain
 * anything.
 */
const question = (key: TextKey, { id, name }: PluginManagerRow): string =>
  ovService.myReplace(plainText(trusted(text(key))), [name || id]);
