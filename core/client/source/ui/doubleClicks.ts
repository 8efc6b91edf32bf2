/**
 * Many people double-click whatever they press. The second half is not meant for what the first has brought under the
 * pointer, be it only the next row of a list that moves up, nor does it put a switch back: a control that shows its state, or
 * whose name has changed with it. Quick clicks on a counter are all meant.
 */
const switches = `[aria-pressed], :is([aria-expanded], [aria-controls]):not(input), summary, select, .emjClick,
  label:has([type=checkbox]), vaadin-date-picker:not(:has(:hover)), #closeBroadcast`;
const controls = `${switches}, button, a, label, vaadin-button, vaadin-date-picker, .ov-item, [role=option], [role=treeitem], [role=menuitem], [role=tab]`;

/** What the first half has pressed, as it was named then, and the window over the page in which it stood. */
let pressed: { name: string; place: Element | null } | undefined;

function describe(control: HTMLElement): NonNullable<typeof pressed> {
  const { localName, id, ariaLabel, title, textContent } = control;
  const row = control.parentElement?.closest(".ov-item, .ov-transfer, .ov-writing-on, .ov-offer")?.textContent ?? "";
  const name = `${localName}#${id} ${`${ariaLabel || title || textContent}`.replace(/\d+/g, "")} ${row}`;
  return { name, place: control.closest("vaadin-confirm-dialog, vaadin-dialog") };
}

function guard(event: MouseEvent): void {
  const control = (event.target as Partial<Element>).closest?.<HTMLElement>(controls);
  const met = control ? describe(control) : undefined;
  if (event.detail !== 2) {
    if (event.type === "mousedown") pressed = met;
    return;
  }
  if (!pressed) return;
  // One message may follow another, with the same button.
  const isSame = met?.name === pressed.name && met.place === pressed.place;
  if (isSame && !control?.matches(switches)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ["mousedown", "click", "dblclick"] as const) {
  globalThis.addEventListener?.(type, guard, { capture: true });
}
