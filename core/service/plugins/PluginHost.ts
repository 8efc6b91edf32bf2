import type { OpenDialogOptions } from "electron";
import type { PluginEnvelope } from "../../client/modules/cmd/pluginMsg.ts";
import { PluginActivator } from "./activation.ts";
import { PluginAllowlist } from "./allowlist.ts";
import { PluginDownload } from "./download.ts";
import { canRun, type RunnablePlugin } from "./eligibility.ts";
import { PluginHealthRegistry } from "./health.ts";
import { PluginPackage } from "./package.ts";
import { PluginPaths } from "./paths.ts";
import type { ForkProcess } from "./process.ts";
import { PluginProcesses } from "./processes.ts";
import { recoverInstalls } from "./recovery.ts";
import { PluginRegistry } from "./registry.ts";
import { PluginRouting } from "./routing.ts";
import { PluginStorage } from "./storage.ts";

export interface PluginHostOptions {
  profileRoot: string;
  /** Sends a message to the window. */
  toRender(envelope: PluginEnvelope): void;
  /** The client's version with its build number. */
  hostVersion: string;
  showOpenDialog(options: OpenDialogOptions): Promise<{ filePaths: string[] }>;
  processFactory: ForkProcess;
  /** How long a process may be idle before it is stopped, and how often running processes are pinged. */
  idleMs?: number;
  watchMs?: number;
}

/**
 * The entry point of the plugin system. It owns the plugins' files and processes, and all messages between the window
 * and a plugin pass through it. The modules of this folder share it.
 */
export class PluginHost {
  readonly options: PluginHostOptions;
  readonly paths: PluginPaths;
  readonly registry: PluginRegistry;
  readonly allowlist: PluginAllowlist;
  readonly storage: PluginStorage;
  readonly packages: PluginPackage;
  readonly health: PluginHealthRegistry;
  readonly processes = new PluginProcesses(this);
  readonly activator = new PluginActivator(this);
  readonly downloads = new PluginDownload(this);
  readonly routing = new PluginRouting(this);

  /** Throws if the list of installed plugins is damaged. */
  constructor(options: PluginHostOptions) {
    this.options = options;
    this.paths = new PluginPaths(options.profileRoot);
    this.paths.ensureDirs();
    this.registry = new PluginRegistry(this.paths.registry);
    recoverInstalls(this.paths, this.registry);
    this.allowlist = new PluginAllowlist(options.profileRoot);
    this.storage = new PluginStorage(this.paths);
    this.packages = new PluginPackage(this);
    this.health = new PluginHealthRegistry((id, payload) => this.toWindow(id, "health", payload));
  }

  onRenderMessage = (envelope: unknown): void => this.routing.onRenderMessage(envelope);

  shutdownAll = (graceMs: number): Promise<void> => this.processes.stopAll(graceMs);

  /** Sends a message about a plugin to the window. */
  toWindow(pluginId: string, type: string, payload: unknown): void {
    this.options.toRender({ pluginId, src: "host", dst: "ui", type, payload });
  }

  /**
   * Returns the manifest and settings of a plugin that may run. Otherwise returns undefined and records the reason in
   * its health.
   */
  requireRunnable(id: string): RunnablePlugin | undefined {
    const gate = canRun(this, id);
    if (gate.ok) return gate;
    this.health.set(id, gate);
    return undefined;
  }
}
