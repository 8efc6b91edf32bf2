import { html, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";

interface Resizer {
  /** What it makes larger and smaller. */
  label: string;
  /** The element that gets another size; its own size is where a drag begins. */
  sized: () => Element | null | undefined;
  /** `x` moves the border between columns, `y` that between rows. */
  axis: "x" | "y";
  /** The sized element stands behind the border: dragging back makes it larger. */
  behind?: boolean;
  /** Gets the wanted size in pixels while the border is dragged; who has limits applies them. */
  resize(size: number): void;
  /** The drag is over, and the size can be kept. */
  done?(): void;
  id?: string;
  hidden?: boolean;
}

const keyStep = 16;

/** The border between two parts of a view, moved with the mouse, a finger or the arrow keys. */
export function resizer(options: Resizer): TemplateResult {
  const { axis, sized, behind } = options;
  const size = () => {
    const box = sized()?.getBoundingClientRect();
    return (axis === "x" ? box?.width : box?.height) ?? 0;
  };
  /** For screen readers: how much of the window it takes, in percent. Measured only when somebody may ask. */
  const tellSize = (border: Element) => {
    const share = size() / (axis === "x" ? innerWidth : innerHeight);
    border.ariaValueNow = `${Math.round(share * 100)}`;
  };
  const by = (distance: number) => (behind ? -distance : distance);

  function drag(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    const border = event.currentTarget as HTMLElement;
    const place = (at: PointerEvent) => (axis === "x" ? at.clientX : at.clientY);
    const start = place(event);
    const before = size();
    const drag = new AbortController();
    const { signal } = drag;
    const end = () => {
      if (signal.aborted) return;
      drag.abort();
      options.done?.();
    };
    border.setPointerCapture(event.pointerId);
    border.addEventListener("pointermove", (at) => options.resize(before + by(place(at) - start)), { signal });
    for (const last of ["pointerup", "pointercancel", "lostpointercapture"])
      border.addEventListener(last, end, { signal });
  }

  function press(event: KeyboardEvent): void {
    const keys = axis === "x" ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
    const direction = keys.indexOf(event.key);
    if (direction < 0) return;
    event.preventDefault();
    options.resize(size() + by(direction ? keyStep : -keyStep));
    options.done?.();
    const border = event.currentTarget as Element;
    requestAnimationFrame(() => tellSize(border)); // by then the view has its new size
  }

  return html`<div
    class="ov-resizer ${axis}"
    id=${ifDefined(options.id)}
    role="separator"
    aria-orientation=${axis === "x" ? "vertical" : "horizontal"}
    aria-label=${options.label}
    tabindex="0"
    ?hidden=${options.hidden}
    @pointerdown=${drag}
    @keydown=${press}
    @focus=${({ currentTarget }: FocusEvent) => tellSize(currentTarget as Element)}
  ></div>`;
}
