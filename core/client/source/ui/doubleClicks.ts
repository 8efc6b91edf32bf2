/**
 * Many people double-click whatever they press. The second half is not meant for what the first has brought under the
 * pointer, nor does it put a switch back. Quick clicks on a counter, or on each "Delete" of a list that moves up, are all
 * meant.
 */
const switches = `[aria-pressed], [aria-expanded]:not(input), summary, label:has([type=checkbox]), #displayNameChatFrame,
  .ov-call-control, .emjClick, [data-act=play]:not(:fullscreen), [data-act=mute]`;
const controls = `${switches}, button, a, label, vaadin-button, .ov-item, [role=option], [role=treeitem], [role=menuitem], [role=tab]`;

/** What the first half has pressed, as it was then: the same element may have become another button. */
let pressed: { control: Element; id: string; name: string } | null | undefined;

function nameOf({ localName, ariaLabel, title, textContent }: HTMLElement): string {
  return `${localName} ${ariaLabel || title || textContent}`.replace(/\d+/g, "");
}

function guard(event: MouseEvent): void {
  const control = (event.target as Partial<Element>).closest?.<HTMLElement>(controls);
  if (event.detail !== 2) {
    if (event.type === "mousedown") pressed = control && { control, id: control.id, name: nameOf(control) };
    return;
  }
  if (!pressed) return;
  const isSame = control?.id === pressed.id && (control === pressed.control || nameOf(control) === pressed.name);
  if (isSame && !control.matches(switches)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ["mousedown", "click", "dblclick"] as const) {
  globalThis.addEventListener?.(type, guard, { capture: true });
}
