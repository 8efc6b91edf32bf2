// A plugin host for tests, with real processes and a simulated window.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import AdmZip from "adm-zip";
import type { PluginCalls, PluginEnvelope } from "../../core/client/modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../core/client/modules/cmd/pluginRequests.ts";
import { PluginHost, type PluginHostOptions } from "../../core/service/plugins/PluginHost.ts";
import type { ForkProcess } from "../../core/service/plugins/process.ts";
import { utilityProcess } from "../../shell/utilityProcess.ts";
import { until } from "../until.ts";

export interface TestHost {
  host: PluginHost;
  profile: string;
  /** All messages that the window has received. */
  received: PluginEnvelope[];
  /** Sends a request of the window. */
  ask<T extends keyof PluginCalls>(type: T, payload: object, pluginId?: string): Promise<PluginCalls[T]["answer"]>;
  /** Sends a message to a plugin's process, like one of its screens does. */
  say(pluginId: string, type: string, payload?: unknown): void;
  /** Resolves with the payload of the next message of this type for the window. */
  nextMessage(pluginId: string, type: string): Promise<unknown>;
  /** Packs the files, installs the package and enables the plugin. */
  install(files: Record<string, string>): Promise<string>;
}

export function profileFolder(t: TestContext): string {
  const profile = mkdtempSync(join(tmpdir(), "orvane-plugins-"));
  t.after(() => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }));
  return profile;
}

export function startPluginHost(t: TestContext, options: Partial<PluginHostOptions> = {}): TestHost {
  const profile = options.profileRoot ?? profileFolder(t);
  const received: PluginEnvelope[] = [];
  const requests = new PluginRequests();
  let asked = 0;
  let chosen = "";
  const host = new PluginHost({
    profileRoot: profile,
    hostVersion: "2026.11.15.1",
    processFactory: utilityProcess.fork as unknown as ForkProcess,
    showOpenDialog: async () => ({ filePaths: chosen ? [chosen] : [] }),
    ...options,
    toRender: (envelope) => void (requests.settle(structuredClone(envelope)) || received.push(envelope)),
  });
  t.after(() => host.shutdownAll(0));

  const ask: TestHost["ask"] = (type, payload, pluginId = "") => {
    const reqId = `test-${++asked}`;
    const send = (): void => host.onRenderMessage({ pluginId, src: "ui", dst: "host", type, payload, reqId });
    return requests.ask(reqId, send, `no answer to ${type}`, 30_000) as never;
  };
  return {
    host,
    profile,
    received,
    ask,
    say: (pluginId, type, payload) => host.onRenderMessage({ pluginId, src: "ui", dst: "bg", type, payload }),
    async nextMessage(pluginId, type) {
      const isIt = (envelope: PluginEnvelope): boolean => envelope.pluginId === pluginId && envelope.type === type;
      await until(`"${type}" of ${pluginId}`, () => received.some(isIt));
      return received.splice(received.findIndex(isIt), 1)[0]?.payload;
    },
    async install(files) {
      chosen = packageOf(profile, files);
      const row = await ask("manager.pickAndInstall", {});
      if (!row?.enabled) await ask("manager.enable", { id: row?.id, enabled: true, lang: "en" });
      return row?.id ?? "";
    },
  };
}

let packed = 0;

/** Creates a plugin package and returns its path. */
export function packageOf(folder: string, files: Record<string, string>): string {
  const archive = new AdmZip();
  for (const [name, text] of Object.entries(files)) archive.addFile(name, Buffer.from(text));
  const path = join(folder, `package-${++packed}.zip`);
  archive.writeZip(path);
  return path;
}

/** Returns the files of a minimal plugin with a background script. */
export const backgroundPlugin = (id: string, code: string, manifest: object = {}): Record<string, string> => ({
  "manifest.json": JSON.stringify({
    ...{ id, name: id, version: "1.0", hostApi: "2", kind: "ui+bg", entry: { background: "background.js" } },
    ...manifest,
  }),
  "background.js": `exports.start = ({ host, send, lifecycle }) => { ${code} };`,
});
