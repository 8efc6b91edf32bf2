import { html, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";

interface Resizer {
  /** The accessible name. */
  label: string;
  /** The element that is resized. Its current size is where a drag begins. */
  sized: () => Element | null | undefined;
  /** `x` moves the border between columns, `y` that between rows. */
  axis: "x" | "y";
  /** The resized element comes after the border, so dragging back enlarges it. */
  behind?: boolean;
  /** Called with the wanted size in pixels while the border is dragged. The owner applies its limits. */
  resize(size: number): void;
  /** Called when the drag has ended, and the size can be saved. */
  done?(): void;
  id?: string;
  hidden?: boolean;
}

const keyStep = 16;

/** The border between two parts of a view, which the user can move with the pointer or the arrow keys. */
export function resizer(options: Resizer): TemplateResult {
  const { axis, sized, behind } = options;
  const size = () => {
    const box = sized()?.getBoundingClientRect();
    return (axis === "x" ? box?.width : box?.height) ?? 0;
  };
  /**
   * Tells screen readers the size, in percent of the window. Measured only on focus and after a keystroke, since it
   * forces a layout.
   */
  const updateAriaValue = (border: Element) => {
    const share = size() / (axis === "x" ? innerWidth : innerHeight);
    border.ariaValueNow = `${Math.round(share * 100)}`;
  };
  const by = (distance: number) => (behind ? -distance : distance);

  function drag(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    const border = event.currentTarget as HTMLElement;
    const position = (at: PointerEvent) => (axis === "x" ? at.clientX : at.clientY);
    const start = position(event);
    const before = size();
    const drag = new AbortController();
    const { signal } = drag;
    const end = () => {
      if (signal.aborted) return;
      drag.abort();
      options.done?.();
    };
    border.setPointerCapture(event.pointerId);
    border.addEventListener("pointermove", (at) => options.resize(before + by(position(at) - start)), { signal });
    for (const last of ["pointerup", "pointercancel", "lostpointercapture"])
      border.addEventListener(last, end, { signal });
  }

  function onKeyDown(event: KeyboardEvent): void {
    const keys = axis === "x" ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
    const direction = keys.indexOf(event.key);
    if (direction < 0) return;
    event.preventDefault();
    options.resize(size() + by(direction ? keyStep : -keyStep));
    options.done?.();
    const border = event.currentTarget as Element;
    requestAnimationFrame(() => updateAriaValue(border)); // by then the view has its new size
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
    @keydown=${onKeyDown}
    @focus=${({ currentTarget }: FocusEvent) => updateAriaValue(currentTarget as Element)}
  ></div>`;
}
