import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { extname } from "node:path";
import { pipeline } from "node:stream/promises";
import type { SecureContextOptions } from "node:tls";
import { createGzip } from "node:zlib";
import { waitFor } from "./faults.ts";
import { type FileStore, isHash, LostUpload, type StoredFile, WrongContent } from "./files.ts";
import { readFormFile } from "./formFile.ts";
import type { Client, Hub } from "./hub.ts";
import { isModulePage, modulePage } from "./modulePages.ts";
import { breakingOff, type WebFaults, type WebPlace } from "./webFaults.ts";

/** An update package for the client. */
export interface UpdatePackage {
  version: string;
  /** If undefined, the server announces the update but doesn't have the file. */
  archive?: Buffer;
  /** Whether the server announces it in its first command. Older clients then update before the login. */
  required?: true;
}

export interface WebServiceOptions {
  port: number;
  host: string;
  /** If set, the service uses HTTPS. */
  tls: SecureContextOptions | undefined;
  /** 0 means no limit. */
  maxUploadMegabytes: number;
  updates: Record<string, UpdatePackage>;
  faults: WebFaults;
}

export interface WebService {
  port: number;
  close(): Promise<void>;
}

/** Types that a page can show or play. Other files are saved. */
const TYPES: Record<string, string> = {
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".png": "image/png",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".mp3": "audio/mpeg",
  ".ogg": "audio/ogg",
  ".wav": "audio/wav",
  ".webm": "video/webm",
  ".mp4": "video/mp4",
};

class HttpRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The server's HTTP service, where logged-in users upload and download files. */
export async function startWebService(hub: Hub, files: FileStore, options: WebServiceOptions): Promise<WebService> {
  const server = options.tls ? createSecureServer(options.tls) : createServer();
  server.on("request", (request: IncomingMessage, response: ServerResponse) => {
    answer(request, response).catch((error: unknown) => {
      const status = error instanceof HttpRefusal ? error.status : 500;
      if (status === 500) hub.log(`web service: ${error}`);
      if (response.headersSent) response.destroy();
      else sendJson(response, status, { status: "error", message: error instanceof Error ? error.message : "" });
    });
  });
  server.listen(options.port, options.host);
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", "http://server");
    const [, place = "", name = ""] = url.pathname.split("/");
    const isUpload = place === "uploading" && request.method === "POST";
    const isFile = (isUpload && !url.searchParams.has("cancel")) || place === "files" || place === "updates";
    const fault = isFile ? options.faults.next(place as WebPlace) : undefined;
    if (fault && "status" in fault) throw new HttpRefusal(fault.status, fault.message ?? "refused on order");
    if (fault && "late" in fault) await waitFor(fault.late);
    if (fault && "gatewayPage" in fault) {
      request.resume();
      response.end(fault.gatewayPage);
      return;
    }
    if (fault && "answerLost" in fault) response.writeHead = () => response.destroy();
    const length = fault && "brokenAfter" in fault ? fault.brokenAfter : Number.POSITIVE_INFINITY;
    if (isUpload) await upload(request, response, url.searchParams, length);
    else if (request.method !== "GET") throw new HttpRefusal(405, "unknown method");
    else if (place === "files") await download(request, response, name, url.searchParams, length);
    else if (place === "updates") sendUpdate(response, name, url.searchParams.has("version"));
    else if (place === "serverhelp") sendHelp(response, url.search);
    else if (isModulePage(place)) {
      const page = modulePage(hub, place, url.searchParams, request.socket.remoteAddress);
      response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(page);
    } else throw new HttpRefusal(404, "no such page");
  }

  /** Returns the client that the URL names. The keys in the URL are valid until this client disconnects. */
  function login(query: URLSearchParams): Client {
    const clients = hub.clients(Number(query.get("uin")));
    const client = clients.find(({ sid, cid }) => sid === query.get("sid") && cid === query.get("cid"));
    if (!client) throw new HttpRefusal(403, "the session is over");
    return client;
  }

  async function upload(
    request: IncomingMessage,
    response: ServerResponse,
    query: URLSearchParams,
    length: number,
  ): Promise<void> {
    const type = request.headers["content-type"] ?? "";
    if (!type.startsWith("multipart/form-data")) throw new HttpRefusal(400, "not a form with a file");
    const { sid } = login(query);
    const hash = query.get("hash") ?? "";
    if (!isHash(hash)) throw new HttpRefusal(400, "no hash");
    if (query.has("cancel")) {
      request.resume();
      const cancelled = await files.cancel(sid, hash);
      sendJson(response, cancelled ? 200 : 409, { status: cancelled ? "ok" : "error" });
      return;
    }
    const chunks = Number(query.get("chunks") ?? 0);
    const limit = options.maxUploadMegabytes * 1024 * 1024;
    if (limit && Number(request.headers["content-length"] ?? 0) > limit + 4096)
      throw new HttpRefusal(413, "the file is too large");
    const file = await readFormFile(request);
    if (!file) throw new HttpRefusal(400, "no file in the form");
    const { name } = file;
    const content = breakingOff(file.content, length, request.socket);
    try {
      if (chunks) {
        const received = await files.addChunk(sid, hash, name, Number(query.get("chunk") ?? 0), chunks, content);
        sendJson(response, 200, { status: "ok", received });
      } else {
        await files.addUploaded(hash, name, content);
        sendJson(response, 200, { status: "ok" });
      }
    } catch (error) {
      if (error instanceof LostUpload || error instanceof WrongContent) throw new HttpRefusal(400, error.message);
      throw error;
    }
  }

  /** Sends a file by its hash. For a smaller copy of a picture (HASH-150x150.jpg), it sends the original. */
  async function download(
    request: IncomingMessage,
    response: ServerResponse,
    name: string,
    query: URLSearchParams,
    length: number,
  ): Promise<void> {
    login(query);
    const hash = name.match(/^([0-9a-f]{40})(-\d+x\d+\.jpg)?$/)?.[1];
    const file = hash && files.find(hash);
    if (!file) throw new HttpRefusal(404, "no such file");
    response.setHeader("Content-Type", TYPES[extname(file.name).toLowerCase()] ?? "application/octet-stream");
    const range = partOf(request.headers.range, file);
    const packed =
      !range && !TYPES[extname(file.name).toLowerCase()] && /\bgzip\b/.test(request.headers["accept-encoding"] ?? "");
    if (packed) {
      response.writeHead(200, { "Content-Encoding": "gzip" });
      await pipeline(files.read(file.hash), createGzip(), response);
    } else if (range) {
      response.setHeader("Content-Range", `bytes ${range.start}-${range.end}/${file.size}`);
      response.writeHead(206, { "Content-Length": range.end - range.start + 1 });
      await pipeline(files.read(file.hash, range), response);
    } else {
      response.writeHead(200, { "Content-Length": file.size, "Accept-Ranges": "bytes" });
      await pipeline(breakingOff(files.read(file.hash), length, request.socket), response);
    }
  }

  function sendUpdate(response: ServerResponse, name: string, isVersionRequest: boolean): void {
    const update = options.updates[name];
    if (isVersionRequest) {
      sendJson(response, 200, { code: 0, exists: update !== undefined, version: update?.version ?? "" });
    } else if (update?.archive) {
      response.writeHead(200, { "Content-Type": "application/zip", "Content-Length": update.archive.length });
      response.end(update.archive);
    } else {
      throw new HttpRefusal(404, "no such package");
    }
  }
}

function partOf(header: string | undefined, { size }: StoredFile): { start: number; end: number } | undefined {
  const [, from = "", to = ""] = header?.match(/^bytes=(\d*)-(\d*)$/) ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(size - Number(to), 0);
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start <= end ? { start, end } : undefined;
}

/** Sends the help page of an error, to which the client's error boxes link. */
function sendHelp(response: ServerResponse, search: string): void {
  const number = Number(search.match(/orvaneclienterrors(\d+)/)?.[1] ?? 0);
  response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" });
  response.end(
    `<!doctype html><title>Error ${number}</title><h1>Error ${number}</h1><p>The demo server has no help texts.`,
  );
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}
