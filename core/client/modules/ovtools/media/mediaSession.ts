/**
 * The one lock on the user's microphone and camera: a call, a conference or a webinar at a time. A unit takes it before its
 * first command, keeps the token, and asks after each wait whether that still counts.
 */

const KIND = {
  PRIVATE: "private",
  VOICE_CONF: "voiceConf",
  VIDEO_CONF: "videoConf",
  WEBINAR: "webinar",
} as const;
export type MediaKind = (typeof KIND)[keyof typeof KIND];

/** Taken; the media run. */
const PHASE = { PENDING: "pending", ACTIVE: "active" } as const;

export interface MediaHolder {
  readonly kind: MediaKind;
  /** The partner of a call, the number of a conference. */
  readonly id: string;
  readonly phase: (typeof PHASE)[keyof typeof PHASE];
}
type Listener = (now: MediaHolder | undefined, before: MediaHolder | undefined) => void;

export class OvMediaSession {
  readonly KIND = KIND;
  readonly PHASE = PHASE;
  #holder: MediaHolder | undefined;
  #token = 0;
  #listeners: readonly { hear: Listener }[] = [];

  /** A token, or 0 while anything else runs. */
  acquire(kind: MediaKind, id: string | number): number {
    return this.#holder ? 0 : this.#take(kind, String(id));
  }

  /** For whoever begins anew, such as a conference that joins again: what still waits for the old token is void. */
  renew(token: number): number {
    return this.#holder && this.isCurrent(token) ? this.#take(this.#holder.kind, this.#holder.id) : 0;
  }

  activate(token: number): boolean {
    if (!this.#holder || !this.isCurrent(token)) return false;
    if (this.#holder.phase !== PHASE.ACTIVE) this.#change({ ...this.#holder, phase: PHASE.ACTIVE });
    return true;
  }

  release(token: number): boolean {
    if (!this.isCurrent(token)) return false;
    this.#change(undefined);
    return true;
  }

  isCurrent(token: number): boolean {
    return token !== 0 && this.#holder !== undefined && token === this.#token;
  }

  current(): MediaHolder | undefined {
    return this.#holder;
  }

  /** Something other than this runs. */
  isBusyFor(kind: MediaKind, id: string | number): boolean {
    return this.#holder !== undefined && !(this.#holder.kind === kind && this.#holder.id === String(id));
  }

  /** Answers how to stop listening. */
  onChange(hear: Listener): () => void {
    const listener = { hear };
    this.#listeners = [...this.#listeners, listener];
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== listener);
    };
  }

  #take(kind: MediaKind, id: string): number {
    const token = ++this.#token;
    this.#change({ kind, id, phase: PHASE.PENDING });
    return token;
  }

  #change(next: MediaHolder | undefined): void {
    const before = this.#holder;
    this.#holder = next;
    for (const { hear } of this.#listeners) {
      try {
        hear(next, before);
      } catch (failure) {
        console.error(`[ovMediaSession] onChange handler failed: ${(failure as Error).stack}`);
      }
    }
  }
}

export const ovMediaSession = new OvMediaSession();
