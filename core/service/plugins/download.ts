import type { IncomingMessage } from "node:http";
import { resolve } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { HostServedCalls, Unchecked } from "../../client/modules/cmd/pluginMsg.ts";
import { ovPluginMsg } from "../../client/modules/cmd/pluginMsg.ts";
import { info, messageOf, warn } from "../quorlConsole.ts";
import { writeAtomically } from "../tools/atomicWrite.ts";
import { openRequest } from "../tools/webRequest.ts";
import { isInside } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";

const { downloadProgress, downloadDone, downloadError } = ovPluginMsg.svc;
const progressIntervalMs = 100;

/** Downloads files into a plugin's own folders. A download continues if the plugin's process ends. */
export class PluginDownload {
  readonly #host: PluginHost;
  readonly #running = new Map<string, AbortController>();

  constructor(host: PluginHost) {
    this.#host = host;
  }

  /** Starts a download and returns at once. Progress and result are sent as messages. */
  url(pluginId: string, request: Unchecked<HostServedCalls["download.url"]["payload"]>): { id: string } {
    const id = String(request.id);
    const url = String(request.url);
    const file = this.#checkDestination(pluginId, request.dest);
    info(`[plugin:${pluginId}] download start ${withoutSecrets(url)}`);
    const key = taskKey(pluginId, id);
    const task = new AbortController();
    this.#running.set(key, task);
    const tell = (type: string, payload: object): void => this.#tell(pluginId, type, { id, ...payload });
    fetchFile(url, file, task.signal, (value) => tell(downloadProgress, { value }))
      .then(
        (status) => tell(downloadDone, { path: file, status }),
        (failure) => {
          if (task.signal.aborted) return;
          const error = messageOf(failure) || String(failure.code);
          warn(`[plugin:${pluginId}] download error: ${error}`);
          tell(downloadError, { error });
        },
      )
      .finally(() => {
        if (this.#running.get(key) === task) this.#running.delete(key);
      });
    return { id };
  }

  cancel(pluginId: string, id: unknown): void {
    const key = taskKey(pluginId, String(id));
    const task = this.#running.get(key);
    if (!task) throw new Error("unknown download task");
    this.#running.delete(key);
    task.abort();
    info(`[plugin:${pluginId}] download canceled`);
  }

  #checkDestination(id: string, dest: unknown): string {
    if (typeof dest !== "string" || !dest.trim()) throw new Error("download destination is required");
    const file = resolve(dest);
    const folders = [this.#host.paths.pluginData(id), this.#host.storage.tempPath(id)];
    if (folders.some((folder) => isInside(folder, file)) && !folders.includes(file)) return file;
    warn(`[plugin:${id}] download dest escapes storage: ${file}`);
    throw new Error("download destination is outside plugin storage");
  }

  #tell(pluginId: string, type: string, payload: object): void {
    this.#host.processes.sendIfRunning(pluginId, { pluginId, src: "host", dst: "bg", type, payload });
    this.#host.toWindow(pluginId, type, payload);
  }
}

const taskKey = (pluginId: string, id: string): string => `${pluginId} ${id}`;

interface Progress {
  loaded: number;
  /** 0 if the server doesn't send it. */
  total: number;
}

/** Saves the response and returns its status, also for errors. Doesn't follow redirects. */
async function fetchFile(
  url: string,
  path: string,
  signal: AbortSignal,
  onProgress: (progress: Progress) => void,
): Promise<number> {
  return writeAtomically(path, async (file) => {
    const response = await new Promise<IncomingMessage>((answer, fail) => {
      openRequest(url, { signal }).on("response", answer).on("error", fail).end();
    });
    const total = Number.parseInt(response.headers["content-length"] ?? "", 10) || 0;
    let loaded = 0;
    let lastReport = 0;
    const count = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        loaded += chunk.length;
        if (loaded === total || Date.now() - lastReport > progressIntervalMs) {
          lastReport = Date.now();
          onProgress({ loaded, total });
        }
        done(null, chunk);
      },
    });
    await pipeline(response, count, file, { signal });
    return response.statusCode ?? 0;
  });
}

/** Removes the parts of an address that may contain credentials: user, password, query and fragment. */
function withoutSecrets(url: string): string {
  const { protocol, host, pathname } = URL.parse(url) ?? {};
  return protocol ? `${protocol}//${host}${pathname}` : "<unparsable url>";
}
