/** The tiles of a video conference. One of them can be in the spotlight, large above the others. */
import { html, nothing, render, type TemplateResult } from "lit";
import { styleMap } from "lit/directives/style-map.js";
import { icon } from "../../../source/ui/elements.ts";
import { personPicture } from "../../../source/ui/person.ts";
import { repeat } from "../../../source/ui/repeat.ts";
import { scheduleDraw } from "../../../source/ui/scheduleDraw.ts";
import { fitTiles, gap } from "./tileLayout.ts";

export interface TileUser {
  name: string;
  audioActive: boolean;
  videoActive: boolean;
  speaking: boolean;
}

interface Picture {
  small?: MediaStream;
  /** Only available while the tile is in the spotlight. */
  large?: MediaStream;
}

interface GridOptions {
  /** The user's own UIN. */
  selfUIN: number;
  /** Called when the spotlight moves. `before` is the UIN that had it, or 0. */
  onSpotlight(before: number): void;
}

export class VideoConfGrid {
  readonly element = document.createElement("div");
  readonly #options: GridOptions;
  readonly #users = new Map<number, TileUser>();
  readonly #pictures = new Map<number, Picture>();
  readonly #closed = new AbortController();
  readonly #draw = scheduleDraw(() => this.#drawNow());
  #spotlight = 0;

  constructor(options: GridOptions) {
    this.#options = options;
    this.element.className = "ov-video-grid";
    const { signal } = this.#closed;
    const size = new ResizeObserver(() => requestAnimationFrame(this.#draw));
    size.observe(this.element);
    signal.addEventListener("abort", () => size.disconnect());
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || !this.#spotlight) return;
      // Otherwise Escape would also hide the window.
      event.stopPropagation();
      this.setSpotlight(0);
    };
    document.body.addEventListener("keydown", onKeyDown, { signal });
  }

  has(uin: number): boolean {
    return this.#users.has(uin);
  }

  get(uin: number): TileUser | undefined {
    return this.#users.get(uin);
  }

  /** The UIN of the member in the spotlight, or 0. */
  get spotlight(): number {
    return this.#spotlight;
  }

  get uins(): number[] {
    return [...this.#users.keys()];
  }

  set(uin: number, user: TileUser): void {
    this.#users.set(uin, user);
    this.#draw();
  }

  /** Does nothing if the member has no tile. */
  update(uin: number, changes: Partial<TileUser>): void {
    const user = this.#users.get(uin);
    if (user) this.set(uin, { ...user, ...changes });
  }

  remove(uin: number): void {
    this.#users.delete(uin);
    if (this.#spotlight === uin) this.#spotlight = 0;
    this.#draw();
  }

  /** The video may arrive before its tile is added, and is stored until then. */
  setPicture(uin: number, size: keyof Picture, stream: MediaStream | undefined): void {
    const { [size]: _old, ...rest } = this.#pictures.get(uin) ?? {};
    this.#pictures.set(uin, stream ? { ...rest, [size]: stream } : rest);
    this.#draw();
  }

  /** Removes the video of this track, unless another one has replaced it. */
  endPicture(uin: number, size: keyof Picture, track: MediaStreamTrack): void {
    if (this.#pictures.get(uin)?.[size]?.getTracks().includes(track)) this.setPicture(uin, size, undefined);
  }

  setSpotlight(uin: number): void {
    const before = this.#spotlight;
    if (uin === before) return;
    this.#spotlight = uin;
    this.#draw();
    this.#options.onSpotlight(before);
  }

  /** Resumes videos that the browser has paused while they were invisible. */
  resume(): void {
    for (const video of this.element.querySelectorAll("video")) {
      if (video.paused && video.srcObject) video.play().catch(() => {}); // a newer stream may interrupt it
    }
  }

  destroy(): void {
    this.#closed.abort();
    this.#users.clear();
    render(nothing, this.element);
    this.element.remove();
  }

  #drawNow(): void {
    const { clientWidth, clientHeight } = this.element;
    if (this.#closed.signal.aborted || !clientWidth || !clientHeight) return;
    const hasSpotlight = this.#users.has(this.#spotlight) && this.#users.size > 1;
    const layout = fitTiles(this.#users.size, clientWidth - 2 * gap, clientHeight - 2 * gap, hasSpotlight);
    Object.assign(this.element.style, {
      gridTemplateColumns: `repeat(${layout.columns}, ${layout.width}px)`,
      gridTemplateRows: `${layout.first}px`,
      gridAutoRows: `${layout.height}px`,
    });
    render(
      repeat(
        this.#users,
        ([uin]) => uin,
        ([uin, user]) => this.#tile(uin, user, hasSpotlight && uin === this.#spotlight),
      ),
      this.element,
    );
  }

  #tile(uin: number, user: TileUser, isLarge: boolean): TemplateResult {
    const { small, large } = this.#pictures.get(uin) ?? {};
    const picture = (isLarge && large) || small;
    const isSeen = user.videoActive && picture !== undefined;
    const isSelf = uin === this.#options.selfUIN;
    const place = isLarge ? { gridColumn: "1 / -1", gridRow: "1" } : {};
    return html`<button
      type="button"
      class="ov-video-tile"
      data-uin=${uin}
      ?data-self=${isSelf}
      ?data-speaking=${user.audioActive && user.speaking}
      aria-pressed=${isLarge}
      title=${user.name}
      style=${styleMap(place)}
      @click=${() => this.setSpotlight(this.#spotlight === uin ? 0 : uin)}
    >
      <video .srcObject=${picture ?? null} .muted=${true} autoplay playsinline ?hidden=${!isSeen}></video>
      ${isSeen ? nothing : personPicture(uin, user.name, undefined, "large")}
      <span class="ov-video-name">
        ${icon(user.audioActive ? "microphone" : "microphone-slash")}<span class="ov-cut">${user.name}</span>
      </span>
    </button>`;
  }
}
