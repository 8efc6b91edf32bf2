/** The tiles of a conference with pictures. One of them can stand in the spotlight, large above the others. */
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
  /** Only while the tile is in the spotlight. */
  large?: MediaStream;
}

interface GridOptions {
  /** The user, whose picture is shown as in a mirror. */
  selfUIN: number;
  /** Somebody else stands there, or nobody: `before` is 0 where nobody did. */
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
    const leave = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || !this.#spotlight) return;
      // Further out, the key hides the window.
      event.stopPropagation();
      this.setSpotlight(0);
    };
    document.body.addEventListener("keydown", leave, { signal });
  }

  has(uin: number): boolean {
    return this.#users.has(uin);
  }

  get(uin: number): TileUser | undefined {
    return this.#users.get(uin);
  }

  /** 0 stands for nobody. */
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

  /** Whoever has no tile gets none by that. */
  update(uin: number, news: Partial<TileUser>): void {
    const user = this.#users.get(uin);
    if (user) this.set(uin, { ...user, ...news });
  }

  remove(uin: number): void {
    this.#users.delete(uin);
    if (this.#spotlight === uin) this.#spotlight = 0;
    this.#draw();
  }

  /** A picture may come before its tile, and waits for it. */
  setPicture(uin: number, size: keyof Picture, stream: MediaStream | undefined): void {
    const { [size]: _old, ...rest } = this.#pictures.get(uin) ?? {};
    this.#pictures.set(uin, stream ? { ...rest, [size]: stream } : rest);
    this.#draw();
  }

  /** The picture of this track is over, unless another one has taken its place. */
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

  /** The browser stops pictures that nobody can see. */
  resume(): void {
    for (const video of this.element.querySelectorAll("video")) {
      if (video.paused && video.srcObject) video.play().catch(() => {}); // another one may have come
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
