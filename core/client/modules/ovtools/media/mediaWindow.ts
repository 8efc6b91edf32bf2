/**
 * A window inside the page for live video. It has a body for the video and a bar with the controls, by which it is
 * dragged. It opens again where the user left it.
 */
import { recheckReadState } from "../../../source/service/userAttention.ts";
import { raiseAboveWindows } from "../../../source/ui/topLayer.ts";
import { ovComponents } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { exitFullscreenOnEscape } from "./mediaHelpers.ts";

/** Floating: moved and resized by the user. Collapsed: only the bar is visible. Full: covers the page. */
export type WindowMode = "float" | "collapsed" | "full";

interface Rectangle {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface MediaWindowOptions {
  /** The key under which position and size are stored. */
  storageKey: string;
  minWidth?: number;
  minHeight?: number;
  onModeChange?(mode: WindowMode, before?: WindowMode): void;
}

const defaultSize = { width: 480, height: 360 };
const margin = 16;
/** The window first opens above the input of the conversation, because people also write during a call. */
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
  /** The mode to return to from full screen. */
  #modeBeforeFull: WindowMode = "float";
  /** Position and size as chosen by the user. In a small page the window is drawn smaller. */
  #bounds: Rectangle;
  #resizing: AbortController | undefined;

  constructor(options: MediaWindowOptions) {
    this.#options = options;
    this.#minWidth = options.minWidth ?? 320;
    this.#element.className = "ov-media-window";
    this.body.className = "ov-media-body";
    this.footer.className = "ov-media-footer";
    this.#element.append(this.body, this.footer, ...directions.map((direction) => this.#handle(direction)));
    const { bounds, isCollapsed } = this.#stored();
    this.#bounds = bounds;
    this.#mode = isCollapsed ? "collapsed" : "float";
    this.#dragging = ovService.makeDraggable({
      host: this.#element,
      handle: this.footer,
      getBounds: () => ({ left: 0, top: 0, width: innerWidth, height: innerHeight }),
      canStart: () => this.#mode !== "full" && !this.footer.popover,
      onDrop: () => {
        const { left, top, bottom } = this.#element.getBoundingClientRect();
        this.#bounds = { ...this.#bounds, left, top: this.#mode === "collapsed" ? bottom - this.#bounds.height : top };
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
    if (mode === "full") this.#modeBeforeFull = before;
    this.#mode = mode;
    this.#show();
    if (mode !== "full") this.#save();
    this.#options.onModeChange?.(mode, before);
    if (before === "full") recheckReadState(ovComponents.root);
  }

  maximize(isFull: boolean): void {
    this.setMode(isFull ? "full" : this.#modeBeforeFull);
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
      this.#apply(this.#fit(this.#bounds));
      return;
    }
    for (const side of ["left", "top", "width", "height"] as const) style[side] = "";
    if (this.#mode === "full") return;
    const { left, top, height } = this.#bounds;
    this.#dragging.place(left, top + height - this.#element.offsetHeight);
  }

  #apply(bounds: Rectangle): void {
    for (const [side, length] of Object.entries(bounds)) this.#element.style.setProperty(side, `${length}px`);
  }

  /** Fits a rectangle into the page. Edges that aren't being dragged stay where they are. */
  #fit({ left, top, width, height }: Rectangle, edge: Direction = ""): Rectangle {
    const fitted = (start: number, length: number, min: number, room: number, back: string, forth: string) => {
      const end = start + length;
      const free = edge.includes(forth) ? room - start : edge.includes(back) ? end : room;
      const smallest = Math.min(min, room);
      const size = Math.max(smallest, Math.min(length, Math.max(smallest, free)));
      const from = edge.includes(back) ? end - size : start;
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
    // Without the capture, the video below the pointer would get its events.
    handle.setPointerCapture(press.pointerId);
    const { left, top, width, height } = this.#element.getBoundingClientRect();
    this.#resizing = new AbortController();
    const { signal } = this.#resizing;
    const onMove = (move: PointerEvent) => {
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
      this.#bounds = { left: x, top: y, width, height };
      this.#save();
    };
    handle.addEventListener("pointermove", onMove, { signal });
    handle.addEventListener("pointerup", drop, { signal });
    handle.addEventListener("pointercancel", drop, { signal });
  }

  #stored(): { bounds: Rectangle; isCollapsed: boolean } {
    const { left, top, width, height, collapsed } = Object(ovService.storage.get(this.#options.storageKey));
    const hasBounds = [left, top, width, height].every(Number.isFinite);
    const corner = {
      left: Math.max(0, innerWidth - defaultSize.width - margin),
      top: Math.max(0, innerHeight - defaultSize.height - inputHeight - margin),
    };
    return {
      bounds: hasBounds ? { left, top, width, height } : { ...corner, ...defaultSize },
      isCollapsed: hasBounds && collapsed === true,
    };
  }

  #save(): void {
    ovService.storage.put(this.#options.storageKey, { ...this.#bounds, collapsed: this.#mode === "collapsed" });
  }
}
