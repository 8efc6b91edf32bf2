/**
 * A window inside the page for live pictures: a body for them, and a bar with their controls, by which it is moved. It opens
 * again where the user left it.
 */
import { recheckReadState } from "../../../source/service/userAttention.ts";
import { raiseAboveWindows } from "../../../source/ui/topLayer.ts";
import { ovComponents } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { exitFullscreenOnEscape } from "./mediaHelpers.ts";

/** Moved and resized by the user; only the bar; the whole page. */
export type WindowMode = "float" | "collapsed" | "full";

interface Rectangle {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface MediaWindowOptions {
  /** Where its place is kept. */
  storageKey: string;
  minWidth?: number;
  minHeight?: number;
  onModeChange?(mode: WindowMode, before?: WindowMode): void;
}

const usualSize = { width: 480, height: 360 };
const margin = 16;
/** Who talks writes, too: the input of the conversation below stays free. */
const inputHeight = 58;
const directions = ["n", "s", "e", "w", "ne", "nw", "se", "sw"] as const;
type Direction = (typeof directions)[number] | "";

export class MediaWindow {
  readonly body = document.createElement("div");
  readonly footer = document.createElement("div");
  readonly #element = document.createElement("div");
  readonly #options: MediaWindowOptions;
  readonly #closed = new AbortController();
  readonly #dragging;
  #minWidth: number;
  #mode: WindowMode = "float";
  /** Where full screen leads back to. */
  #last: WindowMode = "float";
  /** As the user has chosen it; in a small page less of it is shown. */
  #place: Rectangle;
  #resizing: AbortController | undefined;

  constructor(options: MediaWindowOptions) {
    this.#options = options;
    this.#minWidth = options.minWidth ?? 320;
    this.#element.className = "ov-media-window";
    this.body.className = "ov-media-body";
    this.footer.className = "ov-media-footer";
    this.#element.append(this.body, this.footer, ...directions.map((direction) => this.#handle(direction)));
    const { place, isCollapsed } = this.#stored();
    this.#place = place;
    this.#mode = isCollapsed ? "collapsed" : "float";
    this.#dragging = ovService.makeDraggable({
      host: this.#element,
      handle: this.footer,
      getBounds: () => ({ left: 0, top: 0, width: innerWidth, height: innerHeight }),
      canStart: () => this.#mode !== "full" && !this.footer.popover,
      onDrop: () => {
        const { left, top, bottom } = this.#element.getBoundingClientRect();
        this.#place = { ...this.#place, left, top: this.#mode === "collapsed" ? bottom - this.#place.height : top };
        this.#save();
      },
    });
  }

  start(): void {
    const { signal } = this.#closed;
    if (this.#element.isConnected || signal.aborted) return;
    document.body.append(this.#element);
    this.#show();
    raiseAboveWindows(this.footer, signal);
    const footer = new ResizeObserver(() => this.#mode === "collapsed" && this.#show());
    footer.observe(this.footer);
    signal.addEventListener("abort", () => footer.disconnect());
    addEventListener("resize", () => this.#show(), { signal });
    exitFullscreenOnEscape(
      () => this.#mode === "full",
      () => this.maximize(false),
      signal,
    );
    this.#options.onModeChange?.(this.#mode);
  }

  getMode(): WindowMode {
    return this.#mode;
  }

  setMode(mode: WindowMode): void {
    const before = this.#mode;
    if (mode === before || !this.#element.isConnected) return;
    this.#resizing?.abort();
    this.#dragging.cancel();
    if (mode === "full") this.#last = before;
    this.#mode = mode;
    this.#show();
    if (mode !== "full") this.#save();
    this.#options.onModeChange?.(mode, before);
    if (before === "full") recheckReadState(ovComponents.root);
  }

  maximize(isFull: boolean): void {
    this.setMode(isFull ? "full" : this.#last);
  }

  setMinWidth(width: number): void {
    this.#minWidth = width;
    this.#show();
  }

  destroy(): void {
    this.#closed.abort();
    this.#resizing?.abort();
    this.#dragging.destroy();
    this.#element.remove();
    if (this.#mode === "full") recheckReadState(ovComponents.root);
  }

  #show(): void {
    const { style, dataset } = this.#element;
    dataset.mode = this.#mode;
    if (this.#mode === "float") {
      this.#apply(this.#fit(this.#place));
      return;
    }
    for (const side of ["left", "top", "width", "height"] as const) style[side] = "";
    if (this.#mode === "full") return;
    const { left, top, height } = this.#place;
    this.#dragging.place(left, top + height - this.#element.offsetHeight);
  }

  #apply(place: Rectangle): void {
    for (const [side, length] of Object.entries(place)) this.#element.style.setProperty(side, `${length}px`);
  }

  /** The part of a place that the page has room for; the edges that aren't pulled stay where they are. */
  #fit({ left, top, width, height }: Rectangle, pulled: Direction = ""): Rectangle {
    const fitted = (start: number, length: number, least: number, room: number, back: string, forth: string) => {
      const end = start + length;
      const free = pulled.includes(forth) ? room - start : pulled.includes(back) ? end : room;
      const smallest = Math.min(least, room);
      const size = Math.max(smallest, Math.min(length, Math.max(smallest, free)));
      const from = pulled.includes(back) ? end - size : start;
      return [Math.max(0, Math.min(from, room - size)), size] as const;
    };
    const [x, wide] = fitted(left, width, this.#minWidth, innerWidth, "w", "e");
    const [y, high] = fitted(top, height, this.#options.minHeight ?? 240, innerHeight, "n", "s");
    return { left: x, top: y, width: wide, height: high };
  }

  #handle(direction: Direction): HTMLElement {
    const handle = document.createElement("div");
    handle.className = "ov-media-edge";
    handle.dataset.edge = direction;
    handle.addEventListener("pointerdown", (press) => this.#resize(press, handle, direction));
    return handle;
  }

  #resize(press: PointerEvent, handle: HTMLElement, direction: Direction): void {
    press.preventDefault();
    // The pictures below would take the pointer.
    handle.setPointerCapture(press.pointerId);
    const { left, top, width, height } = this.#element.getBoundingClientRect();
    this.#resizing = new AbortController();
    const { signal } = this.#resizing;
    const pull = (move: PointerEvent) => {
      const [x, y] = [move.clientX - press.clientX, move.clientY - press.clientY];
      const next = { left, top, width, height };
      if (direction.includes("e")) next.width += x;
      if (direction.includes("s")) next.height += y;
      if (direction.includes("w")) Object.assign(next, { left: left + x, width: width - x });
      if (direction.includes("n")) Object.assign(next, { top: top + y, height: height - y });
      this.#apply(this.#fit(next, direction));
    };
    const drop = () => {
      this.#resizing?.abort();
      const { x, y, width, height } = this.#element.getBoundingClientRect();
      this.#place = { left: x, top: y, width, height };
      this.#save();
    };
    handle.addEventListener("pointermove", pull, { signal });
    handle.addEventListener("pointerup", drop, { signal });
    handle.addEventListener("pointercancel", drop, { signal });
  }

  #stored(): { place: Rectangle; isCollapsed: boolean } {
    const { left, top, width, height, collapsed } = Object(ovService.storage.get(this.#options.storageKey));
    const isPlace = [left, top, width, height].every(Number.isFinite);
    const corner = {
      left: Math.max(0, innerWidth - usualSize.width - margin),
      top: Math.max(0, innerHeight - usualSize.height - inputHeight - margin),
    };
    return {
      place: isPlace ? { left, top, width, height } : { ...corner, ...usualSize },
      isCollapsed: isPlace && collapsed === true,
    };
  }

  #save(): void {
    ovService.storage.put(this.#options.storageKey, { ...this.#place, collapsed: this.#mode === "collapsed" });
  }
}
