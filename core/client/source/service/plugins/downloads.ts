/*
 * Tracks downloads that the host carries out for plugins. `start` stores a task under a new id and
 * sends the request; `handle` finds the task by the id in later messages, and settles its promise.
 * A task leaves the map when it is done, failed, canceled or refused, and messages that come after
 * that are ignored.
 */
import { ovPluginMsg, type PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import { askPluginHost, newNumber } from "./hostChannel.ts";

interface Task {
  pluginId: string;
  onProgress: ((progress: unknown) => void) | undefined;
  resolve(file: { path: string }): void;
  reject(failure: Error): void;
}

export interface Download {
  id: string;
  result: Promise<{ path: string }>;
  cancel(): Promise<void>;
}

type DownloadCall = "download.url" | "download.serverFile";

const { downloadProgress, downloadDone, downloadError } = ovPluginMsg.svc;

/** The downloads that plugins' screens have started. */
export class PluginDownloads {
  readonly #tasks = new Map<string, Task>();

  start(pluginId: string, call: DownloadCall, about: object, onProgress?: Task["onProgress"]): Download {
    const id = `download-${newNumber()}`;
    const result = new Promise<{ path: string }>((resolve, reject) => {
      // Stored before the request is sent, so that even the first progress message finds its task.
      this.#tasks.set(id, { pluginId, onProgress, resolve, reject });
      // The response only says that the download has started.
      askPluginHost(call, { ...about, id } as never, pluginId).catch((failure) => {
        this.#tasks.delete(id);
        reject(failure);
      });
    });
    // Avoids an unhandled rejection if the plugin only uses the progress.
    result.catch(() => {});
    return {
      id,
      result,
      cancel: async () => {
        // The task is given up only after the host has agreed. If this request fails, `cancel`
        // rejects and the download goes on; if the download ends meanwhile, its result stands.
        await askPluginHost("download.cancel", { id }, pluginId);
        this.#tasks.get(id)?.reject(new Error("download canceled"));
        this.#tasks.delete(id);
      },
    };
  }

  /** Handles a progress, done or error message of the host. */
  handle({ pluginId, type, payload }: PluginEnvelope): void {
    const progress = (payload ?? {}) as { id?: string; path?: string; error?: string };
    const task = this.#tasks.get(String(progress.id));
    // The plugin must match as well as the id, so that a message for one plugin can't settle
    // another's download.
    if (!task || task.pluginId !== pluginId) return;
    if (type === downloadProgress) task.onProgress?.(payload);
    if (type !== downloadDone && type !== downloadError) return;
    this.#tasks.delete(String(progress.id));
    if (type === downloadDone) task.resolve({ path: String(progress.path) });
    else task.reject(new Error(progress.error || "download failed"));
  }
}
