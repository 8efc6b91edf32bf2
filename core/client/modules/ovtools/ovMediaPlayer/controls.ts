/** What the controls of a player do. One set of listeners serves every player below an element, also those drawn later. */
import { ovService } from "../ovService/ovServices.ts";
import { playerTime } from "./index.ts";

const rates = [1, 1.5, 2];
/** Seconds that an arrow key moves on or back. */
const keyStep = 5;

const bound = new WeakSet<Element>();

export function ovPlayerInit(root: Element): void {
  if (bound.has(root)) return;
  bound.add(root);
  /** Only one plays at a time. */
  let lastStarted: HTMLMediaElement | undefined;

  function play(media: HTMLMediaElement): void {
    if (media.error) reload(media);
    else if (!media.paused) {
      media.pause();
      return;
    }
    if (lastStarted !== media) lastStarted?.pause();
    lastStarted = media;
    media.play().catch((error: Error) => console.warn(`A recording does not play: ${error.message}`));
  }

  root.addEventListener("click", (event) => {
    const { target, clientX, detail } = event as MouseEvent;
    const control = (target as Element).closest<HTMLElement>("[data-act]");
    const media = control && mediaOf(control);
    // A double click means it once; the speed grows with each.
    if (!media || (detail > 1 && control.dataset.act !== "speed")) return;
    // A film that fills the screen has controls of the browser's own.
    if (control.dataset.act === "play" && document.fullscreenElement !== media) play(media);
    if (control.dataset.act === "speed") speedUp(control, media);
    if (control.dataset.act === "mute") mute(media);
    if (control.dataset.act === "fullscreen") fillScreen(media);
    if (control.dataset.act === "seek") {
      const { left, width } = control.getBoundingClientRect();
      seek(media, ((clientX - left) / width) * media.duration);
    }
  });
  root.addEventListener("keydown", (event) => {
    const { target, key } = event as KeyboardEvent;
    const track = (target as Element).closest<HTMLElement>(".ovPlayer__track");
    const step = { ArrowLeft: -keyStep, ArrowRight: keyStep }[key];
    const media = track && mediaOf(track);
    if (!media || !step) return;
    event.preventDefault();
    seek(media, media.currentTime + step);
  });
  root.addEventListener("input", ({ target }) => {
    const slider = target as HTMLInputElement;
    const media = slider.matches(".ovPlayer__volumeSlider") && mediaOf(slider);
    if (media) setVolume(media, Number(slider.value));
  });

  // Media events don't bubble, but they can be met on their way down.
  const hear = (name: string, take: (player: HTMLElement, media: HTMLMediaElement) => void) =>
    root.addEventListener(
      name,
      ({ target }) => {
        const media = target as HTMLMediaElement;
        const player = media.classList.contains("ovPlayer__el") && playerOf(media);
        if (player) take(player, media);
      },
      true,
    );
  hear("timeupdate", showTime);
  hear("loadedmetadata", showTime);
  hear("play", (player) => showPlaying(player, true));
  hear("pause", (player) => showPlaying(player, false));
  hear("ended", (player) => {
    showPlaying(player, false);
    fillTrack(player, 0);
  });
}

function playerOf(part: Element): HTMLElement | null {
  return part.closest<HTMLElement>(".ovPlayer");
}

function mediaOf(part: Element): HTMLMediaElement | null | undefined {
  return playerOf(part)?.querySelector<HTMLMediaElement>(".ovPlayer__el");
}

/** What could not be had before may be there by now, or elsewhere. It goes on where it was. */
function reload(media: HTMLMediaElement): void {
  const { currentTime, playbackRate } = media;
  const [hash, name] = ["hash", "fileName"].map((attribute) => media.getAttribute(attribute));
  if (hash) media.src = ovService.withoutSid(ovService.getFileDownloadUrl(hash, name ?? ""));
  else media.load();
  Object.assign(media, { currentTime, playbackRate });
}

/** Before the media has begun to load it has no length, and no place to go to. */
function seek(media: HTMLMediaElement, time: number): void {
  if (Number.isFinite(media.duration)) media.currentTime = Math.min(Math.max(time, 0), media.duration);
}

function speedUp(button: HTMLElement, media: HTMLMediaElement): void {
  const rate = rates[rates.indexOf(media.playbackRate) + 1] ?? 1;
  media.playbackRate = rate;
  button.textContent = `${rate}x`;
}

function fillScreen(media: HTMLMediaElement): void {
  media.requestFullscreen().catch((error: Error) => console.warn(`A film does not fill the screen: ${error.message}`));
  media.onfullscreenchange = () => {
    media.controls = document.fullscreenElement === media;
  };
}

function mute(media: HTMLMediaElement): void {
  const player = playerOf(media);
  if (!player) return;
  const isSilent = media.muted || media.volume === 0;
  if (!isSilent) player.dataset.volumeBeforeMute = String(media.volume);
  setVolume(media, isSilent ? Number(player.dataset.volumeBeforeMute) || 1 : 0);
}

function setVolume(media: HTMLMediaElement, volume: number): void {
  const player = playerOf(media);
  media.volume = volume;
  media.muted = volume === 0;
  if (volume > 0 && player) player.dataset.volumeBeforeMute = String(volume);
  const slider = player?.querySelector<HTMLInputElement>(".ovPlayer__volumeSlider");
  if (slider) slider.value = String(volume);
  setIcon(player, "volume", volume ? "volume-up" : "volume-off");
}

function setIcon(player: Element | null, button: string, name: string): void {
  const icon = player?.querySelector(`.ovPlayer__${button} > .fa`);
  if (icon) icon.className = `fa fa-${name}`;
}

function showPlaying(player: HTMLElement, isPlaying: boolean): void {
  player.dataset.statePlaying = isPlaying ? "1" : "0";
  setIcon(player, "play", isPlaying ? "pause" : "play");
}

function showTime(player: HTMLElement, media: HTMLMediaElement): void {
  const hasLength = Number.isFinite(media.duration) && media.duration > 0;
  const duration = hasLength ? media.duration : Number(player.dataset.duration) || 0;
  const time = player.querySelector(".ovPlayer__time");
  if (time) time.textContent = `${playerTime(media.currentTime)} / ${playerTime(duration)}`;
  if (duration > 0) fillTrack(player, Math.min(media.currentTime / duration, 1));
}

function fillTrack(player: HTMLElement, part: number): void {
  const fill = player.querySelector<HTMLElement>(".ovPlayer__fill");
  if (fill) fill.style.width = `${part * 100}%`;
  fill?.parentElement?.setAttribute("aria-valuenow", String(Math.round(part * 100)));
}
