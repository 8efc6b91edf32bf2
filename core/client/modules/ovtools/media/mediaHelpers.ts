import { CMD } from "../../cmd/cmd.ts";
import { askHost } from "../other/askHost.ts";

/** Milliseconds of recording that are written at once, and so the most that a crash can lose. */
const chunkMs = 3000;

interface Recording {
  /** The file name in the folder of recordings. */
  name: string;
  kind: "audio" | "video";
  folder: string;
  /** Called once if the file can't be written. */
  failed(reason: string): void;
}

/**
 * Starts the recorder. The host writes its chunks to a file, in order. Returns a function that stops the recorder and
 * resolves when the file is complete.
 */
export function recordToFile(recorder: MediaRecorder, { name, kind, folder, failed }: Recording): () => Promise<void> {
  let isBroken = false;
  let written: Promise<void> = Promise.resolve();
  const enqueue = (write: () => Promise<void>): Promise<void> => {
    written = written.then(write).catch((failure: Error) => {
      if (!isBroken) failed(failure.message);
      isBroken = true;
    });
    return written;
  };
  recorder.addEventListener("dataavailable", ({ data }) => {
    if (!data.size) return;
    void enqueue(async () => {
      if (!isBroken) await askHost(CMD.ce_chunk_media, new Uint8Array(await data.arrayBuffer()), name, kind, folder);
    });
  });
  const { promise: finished, resolve } = Promise.withResolvers<void>();
  // The recorder also stops by itself when its last track ends.
  recorder.addEventListener("stop", () => resolve(enqueue(() => askHost(CMD.ce_finish_media, name))));
  // Creates the file right away, because the host counts the length of the recording from then on.
  void enqueue(() => askHost(CMD.ce_chunk_media, new Uint8Array(), name, kind, folder));
  recorder.start(chunkMs);
  return () => {
    if (recorder.state !== "inactive") recorder.stop();
    return finished;
  };
}

export function stopTracks(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** Returns the first format that the browser can record. */
export function firstSupportedFormat(...formats: string[]): string | undefined {
  return formats.find((format) => MediaRecorder.isTypeSupported(format));
}

/**
 * Lets Escape end a full-screen video, where it would hide the window otherwise. An open device menu is closed first.
 */
export function exitFullscreenOnEscape(isFull: () => boolean, leave: () => void, signal: AbortSignal): void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !isFull() || document.querySelector("[opened]")) return;
    event.stopImmediatePropagation();
    leave();
  };
  addEventListener("keydown", onKeyDown, { signal, capture: true });
}
