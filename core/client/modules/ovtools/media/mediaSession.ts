/**
 * The lock on the user's microphone and camera: only one call, conference or webinar can use them at a time. A unit
 * acquires it before its first command, keeps the token, and after each `await` checks that the token is still valid.
 */

const KIND = {
  PRIVATE: "private",
  VOICE_CONF: "voiceConf",
  VIDEO_CONF: "videoConf",
  WEBINAR: "webinar",
} as const;
export type MediaKind = (typeof KIND)[keyof typeof KIND];

/** Pending: the lock is taken, but the call isn't connected yet. */
const PHASE = { PENDING: "pending", ACTIVE: "active" } as const;

export interface MediaHolder {
  readonly kind: MediaKind;
  /** The UIN of a call's partner, or the UID of a conference. */
  readonly id: string;
  readonly phase: (typeof PHASE)[keyof typeof PHASE];
}
type Listener = (now: MediaHolder | undefined, before: MediaHolder | undefined) => void;

export class OvMediaSession {
  readonly KIND = KIND;
  readonly PHASE = PHASE;
  #holder: MediaHolder | undefined;
  #token = 0;
  #listeners: readonly { notify: Listener }[] = [];

  /** Returns a token, or 0 if the lock is taken. */
  acquire(kind: MediaKind, id: string | number): number {
    return this.#holder ? 0 : this.#lock(kind, String(id));
  }

  /**
   * Returns a new token for the same holder, for example when a conference rejoins. The old one becomes invalid, and
   * with it everything that still waits for a response.
   */
  renew(token: number): number {
    return this.#holder && this.isCurrent(token) ? this.#lock(this.#holder.kind, this.#holder.id) : 0;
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

  /** Whether something other than this call or conference has the lock. */
  isBusyFor(kind: MediaKind, id: string | number): boolean {
    return this.#holder !== undefined && !(this.#holder.kind === kind && this.#holder.id === String(id));
  }

  /** Returns a function that removes the listener. */
  onChange(notify: Listener): () => void {
    const listener = { notify };
    this.#listeners = [...this.#listeners, listener];
    return () => {
      this.#listeners = this.#listeners.filter((other) => other !== listener);
    };
  }

  #lock(kind: MediaKind, id: string): number {
    const token = ++this.#token;
    this.#change({ kind, id, phase: PHASE.PENDING });
    return token;
  }

  #change(next: MediaHolder | undefined): void {
    const before = this.#holder;
    this.#holder = next;
    for (const { notify } of this.#listeners) {
      try {
        notify(next, before);
      } catch (failure) {
        console.error(`[ovMediaSession] onChange handler failed: ${(failure as Error).stack}`);
      }
    }
  }
}

export const ovMediaSession = new OvMediaSession();
