import type { PluginActivation } from "../../client/modules/cmd/pluginRecords.ts";
import { info, messageOf, warn } from "../quorlConsole.ts";
import { CAP_CHAT_MESSAGES, canRun, hasCapability } from "./eligibility.ts";
import { resolveTexts } from "./manifestTexts.ts";
import type { PluginHost } from "./PluginHost.ts";
import { stopTimeoutMs } from "./processes.ts";

const languages: unknown[] = ["en", "ru", "uk"];

/** Activates plugins in the window and deactivates them, and changes the settings that control it. */
export class PluginActivator {
  readonly #host: PluginHost;
  /** Plugins that are being deactivated. Their processes still run, but can't change anything visible. */
  readonly #deactivating = new Set<string>();
  readonly #warned = new Set<string>();
  #language = "en";

  constructor(host: PluginHost) {
    this.#host = host;
  }

  /** The user's language, as last reported by the window. */
  get language(): string {
    return this.#language;
  }

  isDeactivating = (id: string): boolean => this.#deactivating.has(id);

  /** Activates a plugin in the window if it may run. */
  activate(id: string, lang?: unknown): void {
    const { paths, registry, health, processes } = this.#host;
    const gate = this.#host.requireRunnable(id);
    if (!gate) return;
    const { manifest, meta } = gate;
    processes.resetFailures(id);
    health.setContract(id, manifest.diagnostics);
    if (manifest.kind === "ui+bg" && !manifest.diagnostics && !this.#warned.has(id)) {
      this.#warned.add(id);
      warn(`[plugin:${id}] no diagnostics contract (kind=ui+bg)`);
    }
    this.#setLanguage(lang);
    const messageStream = Boolean(meta.messageStream) && hasCapability(manifest, CAP_CHAT_MESSAGES);
    if (meta.messageStream && !messageStream) registry.upsert(id, { messageStream });
    const codePath = paths.pluginCode(id);
    const texts = resolveTexts(manifest, codePath, this.#language);
    this.#host.toWindow(id, "activate", { id, codePath, manifest: texts, messageStream } satisfies PluginActivation);
    // Clears the reasons of earlier failures.
    const running = processes.get(id);
    health.set(id, { state: running ? "running" : "active", reason: "", lastError: "" });
    // A reload of the window has closed all dialogs that the plugin was waiting for.
    running?.asksUser.clear();
    processes.touchIdle(id);
    if (manifest.kind === "ui+bg" && meta.keepAlive) processes.ensure(id, gate);
  }

  async deactivate(id: string): Promise<void> {
    const { registry, health, processes } = this.#host;
    this.#deactivating.add(id);
    try {
      this.#host.toWindow(id, "deactivate", { id });
      await processes.stop(id, stopTimeoutMs);
      if (registry.get(id)) health.set(id, { state: "inactive", bgAlive: false });
    } finally {
      this.#deactivating.delete(id);
    }
  }

  async setEnabled(id: string, enabled: boolean, lang: unknown): Promise<void> {
    this.#requireInstalled(id);
    info(`[plugin:${id}] enabled=${enabled}`);
    if (!enabled) await this.deactivate(id);
    this.#host.registry.upsert(id, { enabled });
    // After disabling it, this only records the state "disabled".
    this.activate(id, lang);
  }

  setKeepAlive(id: string, keepAlive: boolean): void {
    const { registry, processes } = this.#host;
    this.#requireInstalled(id);
    info(`[plugin:${id}] keepAlive=${keepAlive}`);
    registry.upsert(id, { keepAlive });
    processes.touchIdle(id);
    const gate = canRun(this.#host, id);
    if (keepAlive && gate.ok && gate.manifest.kind === "ui+bg") processes.ensure(id, gate);
  }

  /** Activates every enabled plugin. If one fails, the others are still activated. */
  activateEnabled(lang: unknown): void {
    const { registry, health } = this.#host;
    this.#setLanguage(lang);
    const enabled = registry.list().filter((entry) => entry.enabled);
    info(`[plugins] activating ${enabled.length} enabled plugin(s)`);
    for (const { id } of enabled) {
      try {
        this.activate(id);
      } catch (failure) {
        health.set(id, { state: "error", lastError: messageOf(failure) });
      }
    }
  }

  #setLanguage(lang: unknown): void {
    if (languages.includes(lang)) this.#language = String(lang);
  }

  #requireInstalled(id: string): void {
    if (!this.#host.registry.get(id)) throw new Error(`plugin is not installed: ${id}`);
  }
}
