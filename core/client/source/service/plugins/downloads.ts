import { ovPluginMsg, type PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import { askPluginHost, newNumber } from "./hostChannel.ts";

interface Task {
  pluginId: string;
  onProgress: ((news: unknown) => void) | undefined;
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

/** The files that plugins' screens are fetching. */
export class PluginDownloads {
  readonly #tasks = new Map<string, Task>();

  start(pluginId: string, call: DownloadCall, about: object, onProgress?: Task["onProgress"]): Download {
    const id = `download-${newNumber()}`;
    const result = new Promise<{ path: string }>((resolve, reject) => {
      this.#tasks.set(id, { pluginId, onProgress, resolve, reject });
      // The answer only says that it has begun.
      askPluginHost(call, { ...about, id } as never, pluginId).catch((failure) => {
        this.#tasks.delete(id);
        reject(failure);
      });
    });
    // Whoever is interested in the progress alone need not take the result.
    result.catch(() => {});
    return {
      id,
      result,
      cancel: async () => {
        await askPluginHost("download.cancel", { id }, pluginId);
        this.#tasks.get(id)?.reject(new Error("download canceled"));
        this.#tasks.delete(id);
      },
    };
  }

  /** Takes the host's news of a download. */
  take({ pluginId, type, payload }: PluginEnvelope): void {
    const news = (payload ?? {}) as { id?: string; path?: string; error?: string };
    const task = this.#tasks.get(String(news.id));
    if (!task || task.pluginId !== pluginId) return;
    if (type === downloadProgress) task.onProgress?.(payload);
    if (type !== downloadDone && type !== downloadError) return;
    this.#tasks.delete(String(news.id));
    if (type === downloadDone) task.resolve({ path: String(news.path) });
    else task.reject(new Error(news.error || "download failed"));
  }
}
