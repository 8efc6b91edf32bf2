/** The panel of a call that floats over the window, the dragging of such boxes, and the time of the call. */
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
  /** What the box is taken by; without it the whole box. */
  handle?: HTMLElement;
  /** Where the box may be, in the window. */
  getBounds: () => Bounds;
  canStart?: (pressed: Element) => boolean;
  onDrop?: (left: number, top: number) => void;
}

interface Draggable {
  /** Puts the box to a place within the bounds, or as near as it gets. */
  place(left: number, top: number): void;
  cancel(): void;
  destroy(): void;
}

/** Whoever presses these wants to use them, not to move the box. */
const controls = "button, select, option, [class*='cp-combo']";

export function makeDraggable({ host, handle = host, getBounds, canStart, onDrop }: DragOptions): Draggable {
  let drag: AbortController | undefined;

  const place = (left: number, top: number) => {
    const { width, height } = getBounds();
    const within = (value: number, most: number) => `${Math.min(Math.max(value, 0), Math.max(most, 0))}px`;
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

/** What the floating box needs of the panel of controls that it carries. */
interface CarriedPanel {
  mount(host: HTMLElement): void;
  destroy(): void;
}

interface FloatingOptions<P extends CarriedPanel> {
  panel: P;
  className?: string;
  /** The box floats centred over this element; without it over the window. */
  centerNode?: Element;
  top?: number;
}

export class FloatingCPanel<P extends CarriedPanel> {
  /** The controls, for everything that concerns them. */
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
    setTimeout(() => this.resetPosition()); // its size is known once it is drawn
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

/** Counts the seconds of a call and shows them. */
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

  /** Gives the whole seconds that have passed. */
  Stop(): number {
    clearInterval(this.#timer);
    this.#view("00:00");
    return this.#seconds();
  }

  /** By the clock: the ticks of a hidden page come late. */
  #seconds(): number {
    return Math.round((performance.now() - this.#started) / 1000);
  }
}
