import { createHash, type Hash, randomUUID } from "node:crypto";
import { createReadStream, createWriteStream, readFileSync } from "node:fs";
import { mkdir, mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { answer, type Commands } from "./hub.ts";
import type { Store } from "./store.ts";

export interface StoredFile {
  hash: string;
  name: string;
  size: number;
}

/** An upload in chunks that isn't complete yet. */
interface Unfinished {
  received: number;
  /** Size and hash of all complete chunks. */
  size: number;
  hash: Hash;
  writing: boolean;
  path: string;
}

/** The chunks before this one are missing. */
export class LostUpload extends Error {}
export class WrongContent extends Error {}

export const isHash = (text: string) => /^[0-9a-f]{40}$/.test(text);

/** Stores uploaded files by the SHA-1 of their content, so that no content is stored twice. */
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

  /** Opens a folder beside the server's database file, or a temporary one for the lifetime of the server. */
  static async open(store: Store, database?: string): Promise<FileStore> {
    const folder = database ? `${database}.files` : await mkdtemp(join(tmpdir(), "orvane-demo-"));
    await mkdir(folder, { recursive: true });
    return new FileStore(store, folder, !database);
  }

  find(hash: string): StoredFile | undefined {
    return this.store.row<StoredFile>("SELECT hash, name, size FROM files WHERE hash = ?", hash);
  }

  read(hash: string, range?: { start: number; end: number }): Readable {
    return createReadStream(join(this.folder, hash), { ...range, highWaterMark: 1 << 20 });
  }

  /** Returns the whole content at once, for small files. */
  content(hash: string): Buffer {
    return readFileSync(join(this.folder, hash));
  }

  async add(name: string, content: Uint8Array): Promise<StoredFile> {
    const hash = createHash("sha1").update(content).digest("hex");
    await this.addUploaded(hash, name, [content]);
    return { hash, name, size: content.length };
  }

  /** Stores a file that was uploaded in one piece. Throws if its content doesn't match the hash. */
  async addUploaded(hash: string, name: string, content: Content): Promise<void> {
    const path = join(this.folder, `${randomUUID()}.new`);
    try {
      const written = await write(path, 0, content, createHash("sha1"));
      await this.keep(path, hash, name, written);
    } finally {
      await rm(path, { force: true });
    }
  }

  /**
   * Adds the next chunk of an upload, and returns how many it has. A chunk that was already received isn't written
   * again: the number tells a client that has missed the last answer where to continue.
   */
  async addChunk(
    owner: string,
    hash: string,
    name: string,
    chunk: number,
    chunks: number,
    content: Content,
  ): Promise<number> {
    const key = `${owner}:${hash}`;
    let upload = this.unfinished.get(key);
    if (chunk === 0 && !upload?.received && !upload?.writing) {
      const path = join(this.folder, `${randomUUID()}.part`);
      upload = { received: 0, size: 0, hash: createHash("sha1"), writing: false, path };
      this.unfinished.set(key, upload);
    }
    if (!upload || chunk > upload.received || upload.writing)
      throw new LostUpload("upload state lost, start from chunk 0");
    if (chunk < upload.received) return upload.received;
    upload.writing = true;
    try {
      // If the chunk is incomplete, size and hash stay as they were.
      const written = await write(upload.path, upload.size, content, upload.hash.copy());
      Object.assign(upload, written, { received: chunk + 1 });
      if (upload.received < chunks) return upload.received;
      this.unfinished.delete(key);
      await this.keep(upload.path, hash, name, written);
      return upload.received;
    } finally {
      upload.writing = false;
    }
  }

  /** Deletes an unfinished upload. Returns false while one of its chunks is being written. */
  async cancel(owner: string, hash: string): Promise<boolean> {
    const upload = this.unfinished.get(`${owner}:${hash}`);
    if (upload?.writing) return false;
    this.unfinished.delete(`${owner}:${hash}`);
    if (upload) await rm(upload.path, { force: true });
    return true;
  }

  /** Forgets all unfinished uploads, as a restart does. */
  forgetUploads(): void {
    this.unfinished.clear();
  }

  async close(): Promise<void> {
    if (this.temporary) await rm(this.folder, { recursive: true, force: true });
  }

  private async keep(path: string, hash: string, name: string, written: Written): Promise<void> {
    if (written.hash.digest("hex") !== hash) {
      await rm(path, { force: true });
      throw new WrongContent("the content has another hash");
    }
    await rename(path, join(this.folder, hash));
    const { size } = written;
    this.store.run("INSERT OR REPLACE INTO files (hash, name, size) VALUES (?, ?, ?)", hash, name, size);
  }
}

type Content = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

/** Size and hash of a file's content so far. */
interface Written {
  size: number;
  hash: Hash;
}

async function write(path: string, start: number, content: Content, hash: Hash): Promise<Written> {
  const file = createWriteStream(path, { flags: start ? "r+" : "w", start, highWaterMark: 1 << 20 });
  let size = start;
  await pipeline(async function* () {
    for await (const block of content) {
      hash.update(block);
      size += block.length;
      yield block;
    }
  }, file);
  return { size, hash };
}

/** Pictures up to this size are part of the answer. Clients download larger ones. */
const MAX_THUMBNAIL_BYTES = 48 * 1024;

interface BundleItem {
  ItemID?: unknown;
  Hash?: unknown;
}

/** Requests that clients send before an upload and before they draw a picture. */
export function fileCommands(files: FileStore, maxUploadMegabytes: number): Commands {
  return {
    [CMD.cs_is_file_exists]: answer(CMD.sc_file_exists, ({ data }) => {
      const { Hash, FileName, MsgType, Where, ID } = data.values;
      return { Present: files.find(data.text("Hash")) !== undefined, Hash, FileName, MsgType, Where, ID };
    }),

    [CMD.cs_get_image_thumbs]: answer(CMD.sc_image_thumbs, ({ data }) => {
      const file = files.find(data.text("Hash"));
      const small = file && file.size <= MAX_THUMBNAIL_BYTES && /\.jpe?g$/i.test(file.name);
      return {
        Hash: data.text("Hash"),
        FileName: data.text("FileName"),
        Exists: file !== undefined,
        Body: small ? files.content(file.hash).toString("base64") : "",
      };
    }),

    [CMD.cs_files_bundle_check]: answer(CMD.sc_files_bundle_check, ({ data }) => {
      const items = data.object("Files");
      const CanUpload = !maxUploadMegabytes || data.int("TotalBytes") <= maxUploadMegabytes * 1024 * 1024;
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
