import { createHash } from "node:crypto";
import { createReadStream, readFileSync } from "node:fs";
import { appendFile, mkdir, mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { answer, type Commands } from "./hub.ts";
import type { Store } from "./store.ts";

export interface KeptFile {
  hash: string;
  name: string;
  size: number;
}

/** An upload in chunks that has not come to its end. */
interface Unfinished {
  received: number;
  chunks: number;
  writing: boolean;
  path: string;
}

/** The service no longer holds, or never held, the chunks before this one. */
export class LostUpload extends Error {}
export class WrongContent extends Error {}

export const isHash = (text: string) => /^[0-9a-f]{40}$/.test(text);

/** What people sent: kept by the SHA-1 of its content, so that nothing is kept twice. */
export class FileStore {
  private readonly store: Store;
  private readonly folder: string;
  private readonly temporary: boolean;
  private readonly unfinished = new Map<string, Unfinished>();

  private constructor(store: Store, folder: string, temporary: boolean) {
    this.store = store;
    this.folder = folder;
    this.temporary = temporary;
  }

  /** Beside the server's database file, or for as long as the server runs. */
  static async open(store: Store, database?: string): Promise<FileStore> {
    const folder = database ? `${database}.files` : await mkdtemp(join(tmpdir(), "orvane-demo-"));
    await mkdir(folder, { recursive: true });
    return new FileStore(store, folder, !database);
  }

  find(hash: string): KeptFile | undefined {
    return this.store.row<KeptFile>("SELECT hash, name, size FROM files WHERE hash = ?", hash);
  }

  read(hash: string, range?: { start: number; end: number }): Readable {
    return createReadStream(join(this.folder, hash), range);
  }

  /** The whole content at once, for small files. */
  content(hash: string): Buffer {
    return readFileSync(join(this.folder, hash));
  }

  async add(name: string, content: Uint8Array): Promise<KeptFile> {
    const hash = createHash("sha1").update(content).digest("hex");
    const path = join(this.folder, `${hash}.new`);
    await writeFile(path, content);
    return await this.keep(path, hash, name, content.length);
  }

  /** Takes a whole file that somebody uploaded under its hash. */
  async addUploaded(hash: string, name: string, content: Uint8Array): Promise<void> {
    if (createHash("sha1").update(content).digest("hex") !== hash)
      throw new WrongContent("the content has another hash");
    await this.add(name, content);
  }

  /**
   * Takes the next chunk of an upload and tells how many it holds. A chunk that is held already is not written again:
   * the count brings a sender that missed the last answer back in step.
   */
  async addChunk(
    owner: string,
    hash: string,
    name: string,
    chunk: number,
    chunks: number,
    content: Uint8Array,
  ): Promise<number> {
    const key = `${owner}:${hash}`;
    const path = join(this.folder, `${createHash("sha1").update(key).digest("hex")}.part`);
    let upload = this.unfinished.get(key);
    if (chunk === 0 && !upload?.received) {
      upload = { received: 0, chunks, writing: false, path };
      this.unfinished.set(key, upload);
      await writeFile(path, "");
    }
    if (!upload || chunk > upload.received || upload.writing)
      throw new LostUpload("upload state lost, start from chunk 0");
    if (chunk < upload.received) return upload.received;
    upload.writing = true;
    await appendFile(path, content);
    upload.writing = false;
    upload.received += 1;
    if (upload.received < chunks) return upload.received;
    this.unfinished.delete(key);
    const whole = await readFile(path);
    await rm(path, { force: true });
    await this.addUploaded(hash, name, whole);
    return upload.received;
  }

  /** Forgets an unfinished upload; false while one of its chunks is being written. */
  async cancel(owner: string, hash: string): Promise<boolean> {
    const upload = this.unfinished.get(`${owner}:${hash}`);
    if (upload?.writing) return false;
    this.unfinished.delete(`${owner}:${hash}`);
    if (upload) await rm(upload.path, { force: true });
    return true;
  }

  /** Forgets every unfinished upload, as a restarted service does. */
  forgetUploads(): void {
    this.unfinished.clear();
  }

  async close(): Promise<void> {
    if (this.temporary) await rm(this.folder, { recursive: true, force: true });
  }

  private async keep(path: string, hash: string, name: string, size: number): Promise<KeptFile> {
    await rename(path, join(this.folder, hash));
    this.store.run("INSERT OR REPLACE INTO files (hash, name, size) VALUES (?, ?, ?)", hash, name, size);
    return { hash, name, size };
  }
}

/** Pictures up to this size travel inside the answer; larger ones are fetched by their address. */
const LARGEST_THUMBNAIL = 48 * 1024;

interface BundleItem {
  ItemID?: unknown;
  Hash?: unknown;
}

/** The questions that come before an upload and before a picture is drawn. */
export function fileCommands(files: FileStore, maxUploadMegabytes: number): Commands {
  return {
    [CMD.cs_is_file_exists]: answer(CMD.sc_file_exists, ({ data }) => {
      const { Hash, FileName, MsgType, Where, ID } = data.values;
      return { Present: files.find(data.text("Hash")) !== undefined, Hash, FileName, MsgType, Where, ID };
    }),

    [CMD.cs_get_image_thumbs]: answer(CMD.sc_image_thumbs, ({ data }) => {
      const file = files.find(data.text("Hash"));
      const small = file && file.size <= LARGEST_THUMBNAIL && /\.jpe?g$/i.test(file.name);
      return {
        Hash: data.text("Hash"),
        FileName: data.text("FileName"),
        Exists: file !== undefined,
        Body: small ? files.content(file.hash).toString("base64") : "",
      };
    }),

    [CMD.cs_files_bundle_check]: answer(CMD.sc_files_bundle_check, ({ data }) => {
      const items = data.object("Files");
      const CanUpload = data.int("TotalBytes") <= maxUploadMegabytes * 1024 * 1024;
      return {
        BundleID: data.values.BundleID,
        CanUpload,
        ErrorCode: CanUpload ? 0 : 255,
        Reason: CanUpload ? "" : "The files are too large for this server",
        Files: (Array.isArray(items) ? (items as BundleItem[]) : []).map(({ ItemID, Hash }) => ({
          ItemID,
          Hash,
          State: files.find(String(Hash)) ? "exists" : "need_upload",
        })),
      };
    }),
  };
}
