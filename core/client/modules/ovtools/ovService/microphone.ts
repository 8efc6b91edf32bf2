/** The microphone: a request that always ends, with a reason that can be told, and whether somebody speaks. */

type MicFailure = "insecure" | "failed" | "denied" | "nodevice";

class MicError extends Error {
  readonly reason: MicFailure;

  constructor(reason: MicFailure) {
    super(`microphone unavailable: ${reason}`);
    this.reason = reason;
  }
}

export function micError(reason: MicFailure): MicError {
  return new MicError(reason);
}

const reasons: Record<string, MicFailure> = {
  NotAllowedError: "denied",
  SecurityError: "denied",
  NotFoundError: "nodevice",
  OverconstrainedError: "nodevice",
};

export function micErrorReason(error: unknown): MicFailure {
  if (error instanceof MicError) return error.reason;
  return reasons[(error as Error | undefined)?.name ?? ""] ?? "failed";
}

/** Asks for a stream with sound alone. One that comes too late is let go, so that the microphone does not stay open. */
export async function requestMic(
  timeOut = 30_000,
  audio: boolean | MediaTrackConstraints = true,
): Promise<MediaStream> {
  if (!isSecureContext || !navigator.mediaDevices) throw micError("insecure");
  const request = navigator.mediaDevices.getUserMedia({ audio, video: false });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(micError("failed"));
      request.then(
        (stream) => {
          for (const track of stream.getTracks()) track.stop();
        },
        () => {}, // told already
      );
    }, timeOut);
  });
  try {
    return await Promise.race([request, late]);
  } finally {
    clearTimeout(timer);
  }
}

interface VoiceOptions {
  onChange?: (speaking: boolean) => void;
  intervalMs?: number;
  /** How long it must be loud before it counts as speaking, and how long quiet before it no longer does. */
  startDelayMs?: number;
  stopDelayMs?: number;
  /** From which level on it is loud: the root mean square of samples between -1 and 1. */
  threshold?: number;
  logPrefix?: string;
}

/** Tells whether a stream carries speech. */
export class VoiceDetection {
  readonly #intervalMs: number;
  readonly #startDelayMs: number;
  readonly #stopDelayMs: number;
  readonly #threshold: number;
  readonly #prefix: string;
  #onChange: VoiceOptions["onChange"];
  #stream: MediaStream | undefined;
  #speaking = false;
  /** Since when it has been loud, or quiet, without a break. */
  #run: { loud: boolean; since: number } | undefined;
  /** Ends what runs; absent while nothing does. */
  #release: (() => void) | undefined;

  constructor(options: VoiceOptions = {}) {
    this.#intervalMs = options.intervalMs || 100;
    this.#startDelayMs = options.startDelayMs || 200;
    this.#stopDelayMs = options.stopDelayMs || 700;
    this.#threshold = options.threshold || 0.01;
    this.#prefix = `[${options.logPrefix || "ovService.VoiceDetection"}]`;
    this.#onChange = options.onChange;
  }

  /** False when there is nothing to listen to. */
  start(stream = this.#stream): boolean {
    this.#stream = stream;
    this.#tearDown();
    if (!stream?.getAudioTracks().length) {
      this.#tell(false);
      return false;
    }
    try {
      this.#release = this.#listen(stream);
      return true;
    } catch (error) {
      console.error(`${this.#prefix} ${(error as Error).message}`);
      this.#tearDown();
      this.#tell(false);
      return false;
    }
  }

  /** With `notify` the handler hears of the end, if somebody spoke. */
  stop(notify = false): void {
    this.#tearDown();
    if (notify) this.#tell(false);
    else this.#speaking = false;
  }

  setStream(stream?: MediaStream): void {
    this.#stream = stream;
    if (this.#release) this.start();
  }

  setHandler(handler?: (speaking: boolean) => void): void {
    this.#onChange = handler;
  }

  isSpeaking(): boolean {
    return this.#speaking;
  }

  #listen(stream: MediaStream): () => void {
    const context = new AudioContext();
    const close = () => void context.close();
    this.#release = close; // should the rest fail
    const source = context.createMediaStreamSource(stream);
    const analyser = context.createAnalyser();
    analyser.fftSize = 512;
    source.connect(analyser);
    const samples = new Uint8Array(512);

    // The browser keeps sound back until the user has touched the page.
    const touched = new AbortController();
    const resume = () => {
      context.resume().catch((error: Error) => console.error(`${this.#prefix} resume: ${error.message}`));
    };
    resume();
    for (const gesture of ["pointerdown", "keydown"]) {
      document.addEventListener(gesture, () => context.state === "suspended" && resume(), {
        capture: true,
        signal: touched.signal,
      });
    }

    const timer = setInterval(() => {
      const [track] = stream.getAudioTracks();
      if (!track?.enabled || track.readyState !== "live") {
        this.#run = undefined;
        this.#tell(false);
        return;
      }
      analyser.getByteTimeDomainData(samples);
      const squares = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
      this.#hear(Math.sqrt(squares / samples.length) >= this.#threshold, performance.now());
    }, this.#intervalMs);

    return () => {
      clearInterval(timer);
      touched.abort();
      source.disconnect();
      close();
    };
  }

  #hear(loud: boolean, now: number): void {
    if (this.#run?.loud !== loud) this.#run = { loud, since: now };
    const delay = loud ? this.#startDelayMs : this.#stopDelayMs;
    if (now - this.#run.since >= delay) this.#tell(loud);
  }

  #tell(speaking: boolean): void {
    if (speaking === this.#speaking) return;
    this.#speaking = speaking;
    this.#onChange?.(speaking);
  }

  #tearDown(): void {
    this.#release?.();
    this.#release = undefined;
    this.#run = undefined;
  }
}
