import { CMD } from "../../cmd/cmd.ts";
import { askHost } from "../other/askHost.ts";

/** Milliseconds of sound or picture that are written at once: no more is lost when the client ends suddenly. */
const pieceLength = 3000;

interface Recording {
  /** The file, in the folder of recordings. */
  name: string;
  kind: "audio" | "video";
  folder: string;
  /** Called once when the file can't be written. */
  failed(reason: string): void;
}

/** Starts a recorder whose pieces the host writes to a file, in their order. Answers how to stop it. */
export function recordToFile(recorder: MediaRecorder, { name, kind, folder, failed }: Recording): () => Promise<void> {
  let isBroken = false;
  let written: Promise<void> = Promise.resolve();
  const next = (write: () => Promise<void>): Promise<void> => {
    written = written.then(write).catch((failure: Error) => {
      if (!isBroken) failed(failure.message);
      isBroken = true;
    });
    return written;
  };
  recorder.addEventListener("dataavailable", ({ data }) => {
    if (!data.size) return;
    void next(async () => {
      if (!isBroken) await askHost(CMD.ce_chunk_media, new Uint8Array(await data.arrayBuffer()), name, kind, folder);
    });
  });
  const { promise: finished, resolve } = Promise.withResolvers<void>();
  // It also ends by itself, with the last track that it records.
  recorder.addEventListener("stop", () => resolve(next(() => askHost(CMD.ce_finish_media, name))));
  // The file begins with the recording: its length is counted from there.
  void next(() => askHost(CMD.ce_chunk_media, new Uint8Array(), name, kind, folder));
  recorder.start(pieceLength);
  return () => {
    if (recorder.state !== "inactive") recorder.stop();
    return finished;
  };
}

export function stopTracks(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** The first of these formats that the browser can record. */
export function firstSupportedFormat(...formats: string[]): string | undefined {
  return formats.find((format) => MediaRecorder.isTypeSupported(format));
}

/** The key ends the full screen of a picture. A menu of devices closes before; without either, it hides the window. */
export function exitFullscreenOnEscape(isFull: () => boolean, leave: () => void, signal: AbortSignal): void {
  const hear = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !isFull() || document.querySelector("[opened]")) return;
    event.stopImmediatePropagation();
    leave();
  };
  addEventListener("keydown", hear, { signal, capture: true });
}
