/**
 * Many people double-click whatever they press. The second half is not meant for what the first has brought under the
 * pointer. Quick clicks on a counter, or on each "Delete" of a list that moves up, are all meant.
 */
const controls =
  "button, a, label, vaadin-button, .ov-item, [role=option], [role=treeitem], [role=menuitem], [role=tab]";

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
  const isSame = control && pressed && control.id === pressed.id;
  if (!pressed || (isSame && (control === pressed.control || nameOf(control) === pressed.name))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ["mousedown", "click", "dblclick"] as const) {
  globalThis.addEventListener?.(type, guard, { capture: true });
}
