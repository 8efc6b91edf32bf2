/**
 * Creates the HTML of audio and video players inside messages. `ovPlayerInit` (controls.ts) makes all players in an
 * element work. Their state is kept in attributes and in the media element.
 */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { text } from "../../../source/ui/texts.ts";

interface PlayerOptions {
  kind: "audio" | "video";
  /** URL for playing. Downloads use the hash. */
  href: string;
  hash?: string;
  /** Name of the file. */
  name?: string;
  msgIdx?: number | string;
  /** In seconds. Shown until the metadata is loaded. */
  duration?: number;
  removeAfterListening?: boolean;
  /** Name of the author. */
  nick?: string;
  uin?: number;
  /** Maximum width in pixels. By default, the player is as wide as its controls. */
  width?: number;
  /** Hides the picture of a video. */
  compact?: boolean;
  /** Where the volume slider opens. */
  volumePosition?: "top" | "bottom" | "left" | "right";
  /** All controls are shown unless set to false. */
  controls?: Partial<Record<"speed" | "volume" | "download" | "fullscreen", boolean>>;
}

export function buildMediaPlayer(options: PlayerOptions): Markup {
  const { kind, href, hash = "", name = "", msgIdx = "", duration = 0, nick = "", uin = "", width } = options;
  const { compact, volumePosition = "top", removeAfterListening } = options;
  const isFilm = kind === "video";
  const id = `link_${hash}${msgIdx}`.replace(/[^\w-]/g, "_");
  const classes = `ovPlayer ovPlayer--${kind} ovPlayer--volume-${volumePosition}${compact ? " ovPlayer--compact" : ""}`;
  const size = width && markup` style="max-width:${width}px; width:100%"`;
  const source = markup`id="${id}" class="ovPlayer__el" src="${href}" hash="${hash}" fileName="${name}" nick="${nick}"
    uin="${uin}"`;
  const bar = controlBar(options, duration);
  // Audio is only loaded when the user plays it.
  return isFilm
    ? markup`<div class="${classes}"${size} data-hash="${hash}" data-duration="${duration}"><video ${source}
        preload="metadata" loading="lazy" playsinline data-act="play"></video><div class="ovPlayer__bar">${bar}</div></div>`
    : markup`<div class="${classes}"${size} data-hash="${hash}" data-duration="${duration}"
        data-remove="${removeAfterListening ? 1 : 0}">${bar}${removeAfterListening && removalMark()}<audio ${source}
        preload="none"></audio></div>`;
}

function controlBar({ kind, volumePosition = "top", controls = {} }: PlayerOptions, duration: number): Markup {
  const has = (control: keyof typeof controls) => controls[control] !== false;
  const label = text("player.volume");
  const volume = markup`<span class="ovPlayer__volumeWrap ovPlayer__volumeWrap--${volumePosition}">${button("mute", "volume", text("player.mute"), icon("volume-up"))}<span
    class="ovPlayer__volumePanel"><input type="range" class="ovPlayer__volumeSlider" min="0" max="1" step="0.05" value="1"
    data-act="volume" aria-label="${label}"></span></span>`;
  return markup`${button("play", "play", text("player.play"), icon("play"))}<div class="ovPlayer__track" data-act="seek"
    role="slider" tabindex="0" aria-label="${text("player.position")}" aria-valuenow="0"><div class="ovPlayer__fill"></div></div><span
    class="ovPlayer__time">${playerTime(0)} / ${playerTime(duration)}</span>${has("speed") && button("speed", "speed", text("player.speed"), "1x")}${has("volume") && volume}${has("download") && button("download", "download", text("player.download"), icon("download"))}${kind === "video" && has("fullscreen") && button("fullscreen", "fullscreen", text("player.fullscreen"), icon("expand"))}`;
}

function button(act: string, name: string, label: string, content: Markup | string): Markup {
  return markup`<button type="button" class="ovPlayer__btn ovPlayer__${name}" data-act="${act}" title="${label}"
    aria-label="${label}">${content}</button>`;
}

const icon = (name: string) => markup`<i class="fa fa-${name}"></i>`;

function removalMark(): Markup {
  const label = text("player.removeAfter");
  return markup`<span class="ovPlayer__flag fa fa-eye-slash" title="${label}" aria-hidden="true"></span>`;
}

/** Formats seconds: 75 as "01:15", 6000 as "100:00". */
export function playerTime(seconds: number): string {
  if (!Number.isFinite(seconds)) return "--:--";
  const whole = Math.max(Math.floor(seconds), 0);
  const two = (count: number) => String(count).padStart(2, "0");
  return `${two(Math.floor(whole / 60))}:${two(whole % 60)}`;
}
