import { html } from "lit";
import type { PluginDiagnosticsReport } from "../../../modules/cmd/pluginRecords.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { icon, toolButton } from "../../ui/elements.ts";
import { limitCombiningMarks } from "../../ui/markup.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

let shown: PageWindow | undefined;

/** Shows the diagnostic data of a plugin, which the user can copy for a bug report. */
export function showDiagnostics(report: PluginDiagnosticsReport): void {
  const json = JSON.stringify(report, null, 2);
  if (shown?.isOpen) shown.close();
  const window = new PageWindow({ id: "pluginDiagWindow", width: 640, leave: () => window.close() });
  shown = window;
  window.draw({
    title: `${text("plugins.diagnostics")}: ${report.id}`,
    tools: toolButton({ icon: "times", label: text("close"), run: () => window.close() }),
    body: html`<textarea class="ov-plugin-report" readonly aria-label=${text("plugins.diagnostics")}>${limitCombiningMarks(json)}</textarea>`,
    buttons: html`<vaadin-button theme="primary" @click=${() => void ovService.copyTextToClipboard(json)}>
      ${icon("files-o")} ${text("copy")}
    </vaadin-button>`,
  });
}
