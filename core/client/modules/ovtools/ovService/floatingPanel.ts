/** The floating panel of a call, the dragging of such panels, and the timer of the call. */
import { keepOnTop } from "../../../source/ui/topLayer.ts";
import { MyFormatTime } from "./base/dates.ts";

interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface DragOptions {
  host: HTMLElement;
  /** The element by which the box is dragged, by default the whole box. */
  handle?: HTMLElement;
  /** Limits the position of the box in the window. */
  getBounds: () => Bounds;
  canStart?: (pressed: Element) => boolean;
  onDrop?: (left: number, top: number) => void;
}

interface Draggable {
  /** Moves the box as close to the position as the bounds allow. */
  place(left: number, top: number): void;
  cancel(): void;
  destroy(): void;
}

/** Pressing one of these uses the control instead of starting to drag. */
const controls = "button, select, option, [class*='cp-combo']";

export function makeDraggable({ host, handle = host, getBounds, canStart, onDrop }: DragOptions): Draggable {
  let drag: AbortController | undefined;

  const place = (left: number, top: number) => {
    const { width, height } = getBounds();
    const within = (value: number, max: number) => `${Math.min(Math.max(value, 0), Math.max(max, 0))}px`;
    host.style.left = within(left, width - host.offsetWidth);
    host.style.top = within(top, height - host.offsetHeight);
  };
  const cancel = () => drag?.abort();
  const start = (event: MouseEvent) => {
    const pressed = event.target as Element;
    const control = pressed.closest(controls);
    if ((control && handle.contains(control)) || canStart?.(pressed) === false) return;
    event.preventDefault();
    const box = host.getBoundingClientRect();
    const grabbed = { x: event.clientX - box.left, y: event.clientY - box.top };
    drag?.abort();
    drag = new AbortController();
    const { signal } = drag;
    const move = ({ clientX, clientY }: MouseEvent) => {
      const { left, top } = getBounds();
      place(clientX - left - grabbed.x, clientY - top - grabbed.y);
    };
    const drop = () => {
      cancel();
      onDrop?.(Number.parseFloat(host.style.left) || 0, Number.parseFloat(host.style.top) || 0);
    };
    document.addEventListener("mousemove", move, { signal });
    document.addEventListener("mouseup", drop, { signal });
  };
  handle.addEventListener("mousedown", start);
  return {
    place,
    cancel,
    destroy() {
      cancel();
      handle.removeEventListener("mousedown", start);
    },
  };
}

/** The part of the control panel's interface that the floating box uses. */
interface ControlPanel {
  mount(host: HTMLElement): void;
  destroy(): void;
}

interface FloatingOptions<P extends ControlPanel> {
  panel: P;
  className?: string;
  /** The box is centred horizontally on this element, by default on the window. */
  centerNode?: Element;
  /** Distance from the top of the window in pixels. */
  top?: number;
}

export class FloatingCPanel<P extends ControlPanel> {
  readonly panel: P;
  readonly #box = document.createElement("div");
  readonly #dragging: Draggable;
  readonly #options: FloatingOptions<P>;
  readonly #closed = new AbortController();

  constructor(options: FloatingOptions<P>) {
    this.panel = options.panel;
    this.#options = options;
    this.#box.className = `floating-cpanel-host ${options.className ?? ""}`.trim();
    this.#box.style.position = "fixed";
    document.body.append(this.#box);
    keepOnTop(this.#box, this.#closed.signal);
    this.panel.mount(this.#box);
    this.#dragging = makeDraggable({ host: this.#box, getBounds: windowBounds });
    setTimeout(() => this.resetPosition()); // the size is only known after layout
    const stayInView = () => this.#dragging.place(this.#box.offsetLeft, this.#box.offsetTop);
    addEventListener("resize", stayInView, { signal: this.#closed.signal });
  }

  resetPosition(): void {
    const { centerNode, top = 8 } = this.#options;
    const { left, width } = centerNode?.getBoundingClientRect() ?? windowBounds();
    this.#dragging.place(left + Math.max((width - this.#box.offsetWidth) / 2, 0), top);
  }

  destroy(): void {
    this.#closed.abort();
    this.#dragging.destroy();
    this.panel.destroy();
    this.#box.remove();
  }
}

function windowBounds(): Bounds {
  return { left: 0, top: 0, width: innerWidth, height: innerHeight };
}

/** Measures and shows the duration of a call. */
export class MyTimer {
  readonly #view: (time: string) => void;
  #started = 0;
  #timer: ReturnType<typeof setInterval> | undefined;

  constructor(view: (time: string) => void) {
    this.#view = view;
  }

  Start(): void {
    clearInterval(this.#timer);
    this.#started = performance.now();
    this.#timer = setInterval(() => this.#view(MyFormatTime(this.#seconds())), 1000);
  }

  /** Returns the duration in whole seconds. */
  Stop(): number {
    clearInterval(this.#timer);
    this.#view("00:00");
    return this.#seconds();
  }

  /** Computed from the clock, because the timers of a hidden page are delayed. */
  #seconds(): number {
    return Math.round((performance.now() - this.#started) / 1000);
  }
}
