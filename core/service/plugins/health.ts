import type { PluginDiagnostics, PluginHealth } from "../../client/modules/cmd/pluginRecords.ts";
import { info, logLevel, warn } from "../quorlConsole.ts";
import { isObject } from "../text.ts";

const unknownHealth: PluginHealth = { state: "inactive", reason: "", lastError: "", bgAlive: false, details: null };

/** The current state of each plugin. It isn't stored. */
export class PluginHealthRegistry {
  readonly #records = new Map<string, PluginHealth>();
  readonly #contracts = new Map<string, PluginDiagnostics | undefined>();
  readonly #tell: (id: string, health: PluginHealth) => void;

  /** `tell` is called after every change. */
  constructor(tell: (id: string, health: PluginHealth) => void) {
    this.#tell = tell;
  }

  get = (id: string): PluginHealth | undefined => this.#records.get(id);

  /** Sets which details the plugin's manifest promises to report when it fails. */
  setContract(id: string, diagnostics: PluginDiagnostics | undefined): void {
    this.#contracts.set(id, diagnostics);
  }

  /** Merges `patch` into the plugin's health. It may come from the plugin itself, which can add members of its own. */
  set(id: string, patch: object): PluginHealth {
    const before = this.#records.get(id);
    const { ok: _, manifest: __, meta: ___, ...changes } = patch as Record<string, unknown>;
    for (const text of ["state", "reason", "lastError"]) {
      if (text in changes && typeof changes[text] !== "string") delete changes[text];
    }
    const health: PluginHealth = { ...unknownHealth, ...before, ...changes };
    this.#records.set(id, health);
    if (health.state === before?.state) {
      info(`[plugin:${id}] health ${health.state} (repeat)`, logLevel.L_Extended);
    } else {
      const line = `[plugin:${id}] health ${before?.state ?? "∅"}→${health.state}${describeHealth(health)}`;
      if (health.state === "error" || health.state === "blocked") warn(line);
      else info(line);
    }
    this.#checkContract(id, health);
    this.#tell(id, health);
    return health;
  }

  forget(id: string): void {
    this.#records.delete(id);
    this.#contracts.delete(id);
  }

  #checkContract(id: string, { state, details }: PluginHealth): void {
    const { level = "" } = this.#contracts.get(id) ?? {};
    if (state !== "error" || !["info", "debug", "trace"].includes(level)) return;
    const { missing, probes, hint } = detailsOf(details);
    if (missing.length || probes || hint) return;
    warn(`[plugin:${id}] diagnostics contract violated: level=${level} but health.details empty`);
  }
}

function describeHealth({ reason, lastError, details }: PluginHealth): string {
  const { missing, hint } = detailsOf(details);
  return [
    reason && ` (${reason})`,
    lastError && ` ${lastError}`,
    missing.length && ` missing=[${missing.join(", ")}]`,
    hint && ` hint=${hint}`,
  ]
    .filter(Boolean)
    .join("");
}

function detailsOf(details: unknown): { missing: unknown[]; probes: unknown; hint: unknown } {
  const { missing, probes, hint } = isObject(details) ? details : {};
  return { missing: Array.isArray(missing) ? missing : [], probes, hint };
}
