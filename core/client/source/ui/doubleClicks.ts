/**
 * Many people double-click whatever they press, and mean it once. The second half is dropped where it would put a switch
 * back, or press anything else than the first half did, be it only the same button of the next row, which has moved up. On
 * all other controls, such as a counter, quick clicks all count.
 */
const switches = `[aria-pressed], :is([aria-expanded], [aria-controls]):not(input), summary, select, .emjClick,
  label:has([type=checkbox]), .ov-recipient, .ov-choice, vaadin-date-picker:not(:has(:hover))`;
const controls = `${switches}, button, a, label, vaadin-button, vaadin-date-picker, .ov-item,
  [role=option], [role=treeitem], [role=menuitem], [role=tab]`;
/** One may take the place of another, with the same buttons. Its text tells which it is. */
const rows = ".ov-item, .ov-transfer, .ov-writing-on, .ov-offer, #BroadcastWindow";
/** So may these. Their text changes while they are used. */
const boxes = "vaadin-confirm-dialog, vaadin-dialog";

/** What the first half has pressed, as it was named then: many a button becomes another one with the click. */
let pressed: { name: string; box: Element | null } | undefined;

/** After a wait it takes so many milliseconds to notice that the page has answered. */
const noticing = 300;
/** When somebody could see that the page had heard of the last click, and where that was. */
let seen = { time: Number.NEGATIVE_INFINITY, x: 0, y: 0 };
/** Pressed again in the same place before that, since the page was busy: that is a second half, however late. */
let isImpatient = false;

function describe(control: HTMLElement): NonNullable<typeof pressed> {
  const { localName, id, ariaLabel, title, textContent, parentElement } = control;
  const label = `${ariaLabel || title || textContent}`.replace(/\d+/g, "");
  const row = parentElement?.closest(rows)?.textContent ?? "";
  return { name: `${localName}#${id} ${label} ${row}`, box: control.closest(boxes) };
}

function guard(event: MouseEvent): void {
  const control = (event.target as Partial<Element>).closest?.<HTMLElement>(controls);
  const met = control ? describe(control) : undefined;
  const { type, detail, timeStamp, x, y } = event;
  if (type === "mousedown") isImpatient = timeStamp < seen.time && Math.hypot(x - seen.x, y - seen.y) < 5;
  if (detail !== 2 && !(detail && isImpatient)) {
    if (type === "mousedown") pressed = met;
    else if (detail) {
      const now = performance.now();
      seen = { time: now + Math.min(now - timeStamp, noticing), x, y };
    }
    return;
  }
  const isSame = met?.name === pressed?.name && met?.box === pressed?.box;
  if (!pressed || (isSame && !control?.matches(switches))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ["mousedown", "click", "dblclick"] as const) {
  globalThis.addEventListener?.(type, guard, { capture: true });
}
