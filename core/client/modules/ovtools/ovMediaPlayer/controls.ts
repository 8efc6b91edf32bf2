/** Handles the controls of all media players inside an element, including players that are added later. */
import { ovService } from "../ovService/ovServices.ts";
import { playerTime } from "./index.ts";

const rates = [1, 1.5, 2];
/** Seconds by which an arrow key seeks. */
const seekSeconds = 5;

const initialized = new WeakSet<Element>();

export function ovPlayerInit(root: Element): void {
  if (initialized.has(root)) return;
  initialized.add(root);
  /** The player that was started last. It is paused when another one starts. */
  let lastStarted: HTMLMediaElement | undefined;

  function togglePlay(media: HTMLMediaElement): void {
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
    // The second click of a double click is ignored, except for the speed, which changes with each click.
    if (!media || (detail > 1 && control.dataset.act !== "speed")) return;
    // In fullscreen mode, the browser's own controls handle the click.
    if (control.dataset.act === "play" && document.fullscreenElement !== media) togglePlay(media);
    if (control.dataset.act === "speed") speedUp(media);
    if (control.dataset.act === "mute") mute(media);
    if (control.dataset.act === "fullscreen") enterFullscreen(media);
    if (control.dataset.act === "seek") {
      const { left, width } = control.getBoundingClientRect();
      seek(media, ((clientX - left) / width) * media.duration);
    }
  });
  root.addEventListener("keydown", (event) => {
    const { target, key } = event as KeyboardEvent;
    const track = (target as Element).closest<HTMLElement>(".ovPlayer__track");
    const step = { ArrowLeft: -seekSeconds, ArrowRight: seekSeconds }[key];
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

  // Media events don't bubble, so they are handled in the capture phase.
  const onMediaEvent = (name: string, handle: (player: HTMLElement, media: HTMLMediaElement) => void) =>
    root.addEventListener(
      name,
      ({ target }) => {
        const media = target as HTMLMediaElement;
        const player = media.classList.contains("ovPlayer__el") && playerOf(media);
        if (player) handle(player, media);
      },
      true,
    );
  onMediaEvent("timeupdate", showTime);
  onMediaEvent("loadedmetadata", showTime);
  // The browser's own controls of a fullscreen video change these, too.
  onMediaEvent("volumechange", showVolume);
  onMediaEvent("ratechange", showSpeed);
  onMediaEvent("play", (player) => showPlaying(player, true));
  onMediaEvent("pause", (player) => showPlaying(player, false));
  onMediaEvent("ended", (player) => {
    showPlaying(player, false);
    setProgress(player, 0);
  });
}

function playerOf(part: Element): HTMLElement | null {
  return part.closest<HTMLElement>(".ovPlayer");
}

function mediaOf(part: Element): HTMLMediaElement | null | undefined {
  return playerOf(part)?.querySelector<HTMLMediaElement>(".ovPlayer__el");
}

/** Retries after an error with a new URL, since the server's address may have changed. Keeps position and speed. */
function reload(media: HTMLMediaElement): void {
  const { currentTime, playbackRate } = media;
  const [hash, name] = ["hash", "fileName"].map((attribute) => media.getAttribute(attribute));
  if (hash) media.src = ovService.withoutSid(ovService.getFileDownloadUrl(hash, name ?? ""));
  else media.load();
  Object.assign(media, { currentTime, playbackRate });
}

/** Does nothing before the duration is known. */
function seek(media: HTMLMediaElement, time: number): void {
  if (Number.isFinite(media.duration)) media.currentTime = Math.min(Math.max(time, 0), media.duration);
}

function speedUp(media: HTMLMediaElement): void {
  media.playbackRate = rates[rates.indexOf(media.playbackRate) + 1] ?? 1;
}

function showSpeed(player: HTMLElement, { playbackRate }: HTMLMediaElement): void {
  const button = player.querySelector(".ovPlayer__speed");
  if (button) button.textContent = `${playbackRate}x`;
}

function enterFullscreen(media: HTMLMediaElement): void {
  media.requestFullscreen().catch((error: Error) => console.warn(`A film does not fill the screen: ${error.message}`));
  media.onfullscreenchange = () => {
    media.controls = document.fullscreenElement === media;
  };
}

function mute(media: HTMLMediaElement): void {
  const isSilent = media.muted || media.volume === 0;
  setVolume(media, isSilent ? Number(playerOf(media)?.dataset.volumeBeforeMute) || 1 : 0);
}

function setVolume(media: HTMLMediaElement, volume: number): void {
  media.volume = volume;
  media.muted = volume === 0;
}

function showVolume(player: HTMLElement, media: HTMLMediaElement): void {
  const volume = media.muted ? 0 : media.volume;
  if (volume > 0) player.dataset.volumeBeforeMute = String(volume);
  const slider = player.querySelector<HTMLInputElement>(".ovPlayer__volumeSlider");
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
  if (duration > 0) setProgress(player, Math.min(media.currentTime / duration, 1));
}

function setProgress(player: HTMLElement, part: number): void {
  const fill = player.querySelector<HTMLElement>(".ovPlayer__fill");
  if (fill) fill.style.width = `${part * 100}%`;
  fill?.parentElement?.setAttribute("aria-valuenow", String(Math.round(part * 100)));
}
