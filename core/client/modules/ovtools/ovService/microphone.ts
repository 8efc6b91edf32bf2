/** Requests the microphone with a timeout and a clear reason for errors, and detects speech. */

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

/**
 * Requests an audio stream. If it arrives after the timeout, it is stopped, so that the microphone doesn't stay open.
 */
export async function requestMic(
  timeOut = 30_000,
  audio: boolean | MediaTrackConstraints = true,
): Promise<MediaStream> {
  if (!isSecureContext || !navigator.mediaDevices) throw micError("insecure");
  const request = navigator.mediaDevices.getUserMedia({ audio, video: false });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(micError("failed"));
      request.then(
        (stream) => {
          for (const track of stream.getTracks()) track.stop();
        },
        () => {}, // the timeout is already reported
      );
    }, timeOut);
  });
  try {
    return await Promise.race([request, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

interface VoiceOptions {
  onChange?: (speaking: boolean) => void;
  intervalMs?: number;
  /** How long the sound must be loud to count as speech, and how long quiet to count as its end. */
  startDelayMs?: number;
  stopDelayMs?: number;
  /** The minimum level of speech: the root mean square of samples between -1 and 1. */
  threshold?: number;
  logPrefix?: string;
}

/** Detects whether a stream contains speech. */
export class VoiceDetection {
  readonly #intervalMs: number;
  readonly #startDelayMs: number;
  readonly #stopDelayMs: number;
  readonly #threshold: number;
  readonly #prefix: string;
  #onChange: VoiceOptions["onChange"];
  #stream: MediaStream | undefined;
  #speaking = false;
  /** Whether it is loud now, and since when that hasn't changed. */
  #level: { loud: boolean; since: number } | undefined;
  /** Stops the detection. Undefined while none is running. */
  #release: (() => void) | undefined;

  constructor(options: VoiceOptions = {}) {
    this.#intervalMs = options.intervalMs || 100;
    this.#startDelayMs = options.startDelayMs || 200;
    this.#stopDelayMs = options.stopDelayMs || 700;
    this.#threshold = options.threshold || 0.01;
    this.#prefix = `[${options.logPrefix || "ovService.VoiceDetection"}]`;
    this.#onChange = options.onChange;
  }

  /** Returns false if the stream has no sound. */
  start(stream = this.#stream): boolean {
    this.#stream = stream;
    this.#tearDown();
    if (!stream?.getAudioTracks().length) {
      this.#setSpeaking(false);
      return false;
    }
    try {
      this.#release = this.#listen(stream);
      return true;
    } catch (error) {
      console.error(`${this.#prefix} ${(error as Error).message}`);
      this.#tearDown();
      this.#setSpeaking(false);
      return false;
    }
  }

  /** With `notify`, the handler is called if the user was speaking. */
  stop(notify = false): void {
    this.#tearDown();
    if (notify) this.#setSpeaking(false);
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
    this.#release = close; // in case the following lines fail
    const source = context.createMediaStreamSource(stream);
    const analyser = context.createAnalyser();
    analyser.fftSize = 512;
    source.connect(analyser);
    const samples = new Uint8Array(512);

    // The browser suspends audio until the first user action in the page.
    const stopListening = new AbortController();
    const resume = () => {
      context.resume().catch((error: Error) => console.error(`${this.#prefix} resume: ${error.message}`));
    };
    resume();
    for (const gesture of ["pointerdown", "keydown"]) {
      document.addEventListener(gesture, () => context.state === "suspended" && resume(), {
        capture: true,
        signal: stopListening.signal,
      });
    }

    const timer = setInterval(() => {
      const [track] = stream.getAudioTracks();
      if (!track?.enabled || track.readyState !== "live") {
        this.#level = undefined;
        this.#setSpeaking(false);
        return;
      }
      analyser.getByteTimeDomainData(samples);
      const squares = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
      this.#update(Math.sqrt(squares / samples.length) >= this.#threshold, performance.now());
    }, this.#intervalMs);

    return () => {
      clearInterval(timer);
      stopListening.abort();
      source.disconnect();
      close();
    };
  }

  #update(loud: boolean, now: number): void {
    if (this.#level?.loud !== loud) this.#level = { loud, since: now };
    const delay = loud ? this.#startDelayMs : this.#stopDelayMs;
    if (now - this.#level.since >= delay) this.#setSpeaking(loud);
  }

  #setSpeaking(speaking: boolean): void {
    if (speaking === this.#speaking) return;
    this.#speaking = speaking;
    this.#onChange?.(speaking);
  }

  #tearDown(): void {
    this.#release?.();
    this.#release = undefined;
    this.#level = undefined;
  }
}
