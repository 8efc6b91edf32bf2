import "@vaadin/button";
import "@vaadin/checkbox";
import { html, nothing, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import type { PluginManagerRow } from "../../../modules/cmd/pluginRecords.ts";
import { name as brief } from "../../../modules/ovtools/other/fields.ts";
import { icon } from "../../ui/elements.ts";
import { type TextKey, text } from "../../ui/texts.ts";

export interface CardActions {
  enable(row: PluginManagerRow, enabled: boolean): void;
  keepAlive(row: PluginManagerRow, keepAlive: boolean): void;
  settings(row: PluginManagerRow): void;
  check(row: PluginManagerRow): void;
  diagnose(row: PluginManagerRow): void;
  remove(row: PluginManagerRow): void;
}

const stateTexts: Record<string, TextKey | undefined> = {
  blocked: "plugins.blocked",
  running: "plugins.running",
  active: "plugins.active",
  inactive: "plugins.inactive",
  disabled: "plugins.disabled",
  error: "plugins.error",
  unknown: "plugins.unknown",
};
const problemStates = ["blocked", "error"];

/** A plugin in the list, with its state and actions. */
export function pluginCardView(row: PluginManagerRow, isBusy: boolean, actions: CardActions): TemplateResult {
  const name = brief(row.name);
  const { id, version, kind, iconDataUri, capabilities, enabled, keepAlive, hasSettings } = row;
  const readsMessages = html`<span class="ov-plugin-badge reader">${icon("eye")} ${text("plugins.readsMessages")}</span>`;
  const toggle = (
    label: TextKey,
    isOn: boolean,
    change: (isOn: boolean) => void,
    isDisabled = false,
  ) => html`<vaadin-checkbox
    .label=${text(label)}
    .checked=${live(isOn)}
    .disabled=${isDisabled}
    .readonly=${isBusy}
    @change=${(event: Event) => change((event.target as HTMLInputElement).checked)}
  ></vaadin-checkbox>`;
  const button = (label: TextKey, run: () => void, isDisabled = false) => html`<vaadin-button
    theme="tertiary small"
    ?disabled=${isBusy || isDisabled}
    @click=${run}
  >
    ${text(label)}
  </vaadin-button>`;

  return html`<article class="ov-plugin" id="plugin-${id}" aria-label=${name} aria-busy=${isBusy}>
    <span class="ov-plugin-icon">${iconDataUri ? html`<img src=${iconDataUri} alt="" />` : icon("plug")}</span>
    <header class="ov-plugin-head">
      <b class="ov-cut" title=${name}>${name}</b>
      <span class="ov-plugin-version">${[brief(version), kind].filter(Boolean).join(" · ")}</span>
      ${stateBadge(row)} ${capabilities.includes("chatMessages") ? readsMessages : nothing}
    </header>
    ${problemLine(row)}
    <footer class="ov-plugin-foot">
      ${toggle("plugins.enable", enabled, (isOn) => actions.enable(row, isOn))}
      ${toggle("plugins.keepAlive", keepAlive, (isOn) => actions.keepAlive(row, isOn), kind === "ui")}
      <span class="ov-plugin-actions">
      ${button("settings.title", () => actions.settings(row), !hasSettings)} ${button("plugins.check", () => actions.check(row))}
      ${button("plugins.diagnostics", () => actions.diagnose(row))} ${button("plugins.remove", () => actions.remove(row))}
      </span>
    </footer>
  </article>`;
}

function stateBadge({ health }: PluginManagerRow): TemplateResult {
  const { state = "" } = health;
  const known = stateTexts[state];
  const isProblem = problemStates.includes(state);
  return html`<span class="ov-plugin-badge ${known ? state : "unknown"}" title=${isProblem ? "" : reasonOf(health)}>
    ${known ? text(known) : brief(state)}
  </span>`;
}

/** Shows what is wrong, and what to do about it. */
function problemLine({ health }: PluginManagerRow): TemplateResult | typeof nothing {
  if (!problemStates.includes(health.state)) return nothing;
  const { details, lastOutput } = health as {
    details?: { missing?: unknown; hint?: unknown } | null;
    lastOutput?: string;
  };
  const missing = Array.isArray(details?.missing) ? details.missing : [];
  const parts = [
    reasonOf(health),
    missing.length ? `${text("plugins.missing")}: ${brief(missing.join(", "))}` : "",
    // The last output of a failed process, unless the plugin itself gives a hint.
    brief(details?.hint || lastOutput),
  ].filter(Boolean);
  return parts.length ? html`<p class="ov-plugin-problem" title=${parts.join("\n")}>${parts.join(" · ")}</p>` : nothing;
}

function reasonOf(health: PluginManagerRow["health"]): string {
  return brief(health.reason || ("lastError" in health ? health.lastError : ""));
}
