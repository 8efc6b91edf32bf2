import { type FileHandle, mkdir, open, rm, stat } from "node:fs/promises";
import { typedFolder } from "../files.ts";
import { error, reason } from "../quorlConsole.ts";
import { ExtractFileName } from "../text.ts";
import { fixWebmDuration } from "./fixWebmDuration.ts";
import { sanitizeFileName } from "./safeNames.ts";
import { createUniqueFile } from "./uniquePath.ts";

interface Recording {
  path: Promise<string>;
  isWebm: boolean;
  start: number;
  file: Promise<FileHandle>;
  /** Resolves when all pieces so far are written. They are written one after the other. */
  written: Promise<void>;
  /** Set once the recording is being closed: later pieces are ignored. */
  isFinishing: boolean;
}

/** Saves recordings while the page makes them: each piece is appended to the file of that name. */
export class MediaWriter {
  readonly #recordings = new Map<string, Recording>();

  /** Without a folder, the file is saved in the user's documents. */
  write(data: Uint8Array, name: string, type: string, folder?: string): Promise<void> {
    const recording = this.#recordings.get(name) ?? this.#begin(name, type, typedFolder(folder || "Documents"));
    if (recording.isFinishing) return Promise.resolve();
    recording.written = recording.written.then(async () => (await recording.file).appendFile(data));
    return recording.written;
  }

  /** Closes one recording, or all of them. */
  async finish(name?: string): Promise<void> {
    const names = name === undefined ? [...this.#recordings.keys()] : [name];
    await Promise.all(names.map((name) => this.#end(name)));
  }

  #begin(name: string, type: string, folder: string): Recording {
    const fileName = sanitizeFileName(ExtractFileName(name), "recording");
    // An earlier recording of the same name is kept.
    const path = mkdir(folder, { recursive: true }).then(() => createUniqueFile(folder, fileName));
    const recording: Recording = {
      path,
      isWebm: /webm/i.test(type) || /\.webm$/i.test(fileName),
      start: Date.now(),
      file: path.then((path) => open(path, "a")),
      written: Promise.resolve(),
      isFinishing: false,
    };
    this.#recordings.set(name, recording);
    return recording;
  }

  async #end(name: string): Promise<void> {
    const recording = this.#recordings.get(name);
    if (!recording || recording.isFinishing) return;
    recording.isFinishing = true;
    const duration = Date.now() - recording.start;
    try {
      await recording.written.finally(async () => (await recording.file).close());
      const path = await recording.path;
      // An empty file can't be played. The recording ended before any data arrived.
      if (!(await stat(path)).size) await rm(path);
      else if (recording.isWebm) await fixWebmDuration(path, duration);
    } catch (failure) {
      error(`The recording ${name} is not complete: ${reason(failure)}`);
    } finally {
      this.#recordings.delete(name);
    }
  }
}
