import type { NativeImage, Tray as TrayIcon } from "electron";
import { OVPathes } from "../records.ts";

/** Duration of each step of the blinking. */
const BLINKTIMEOUT = 500;
/** One cycle of the blinking. A stop takes effect only at steps with `canStop`. */
const blinkCycle = [
  { image: "empty", canStop: true },
  { image: "post", canStop: true },
  { image: "empty", canStop: true },
  { image: "post", canStop: true },
  { image: "empty", canStop: true },
  { image: "orvane", canStop: false },
] as const;

/** The parts of the desktop shell that the icon uses. */
export interface TrayShell {
  Tray: new (image: NativeImage) => TrayIcon;
  Menu: { buildFromTemplate(items: TrayItem[]): Electron.Menu };
  nativeImage: { createFromPath(path: string): NativeImage; createEmpty(): NativeImage };
}

export interface TrayItem {
  label: string;
  click: () => void;
}

/** The icon in the system tray. It blinks while there are unseen messages. */
export class Tray {
  readonly #shell: TrayShell;
  readonly #images: Record<"orvane" | "empty" | "post", NativeImage>;
  #icon: TrayIcon | undefined;
  #blinking = false;
  #breakBlink = false;

  constructor(shell: TrayShell, onClick: () => void, platform: string = process.platform) {
    const load = (file: string): NativeImage => {
      const image = shell.nativeImage.createFromPath(OVPathes.Images + file);
      // The macOS menu bar shows images in their original size.
      return platform === "darwin" ? image.resize({ height: 16 }) : image;
    };
    this.#shell = shell;
    this.#images = {
      orvane: load("small_logo.png"),
      empty: platform === "linux" ? load("empty32.png") : shell.nativeImage.createEmpty(),
      post: load("post32.png"),
    };
    this.#icon = new shell.Tray(this.#images.orvane);
    this.#icon.setIgnoreDoubleClickEvents(true);
    this.#icon.setPressedImage(this.#images.orvane);
    this.showHint();
    this.#icon.on("click", onClick);
  }

  /** Sets the tooltip. */
  showHint(text?: unknown): void {
    this.#icon?.setToolTip(String(text || "Orvane Client"));
  }

  trayMenu(items: TrayItem[]): void {
    this.#icon?.setContextMenu(this.#shell.Menu.buildFromTemplate(items));
  }

  /** Also true after `clearBlink` until the blinking has ended. */
  isBlinking(): boolean {
    return this.#blinking;
  }

  blinkPost(): void {
    if (this.#blinking) return;
    this.#blinking = true;
    this.#step(0);
  }

  /** Ends the blinking within two steps and restores the logo. */
  clearBlink(): void {
    this.#breakBlink = this.#blinking;
  }

  hide(): void {
    this.#icon?.destroy();
    this.#icon = undefined;
  }

  #step(position: number): void {
    const { image, canStop } = blinkCycle[position] ?? blinkCycle[0];
    if (this.#breakBlink && canStop) {
      this.#breakBlink = false;
      this.#blinking = false;
      this.#icon?.setImage(this.#images.orvane);
      return;
    }
    this.#icon?.setImage(this.#images[image]);
    setTimeout(() => this.#step((position + 1) % blinkCycle.length), BLINKTIMEOUT).unref();
  }
}
