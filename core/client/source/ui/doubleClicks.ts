/**
 * Many people double-click everything, and mean one click. The second click is dropped if it would switch a toggle
 * back, or hit another control than the first one did, such as the same button of the next row that has moved up. Other
 * controls, such as a counter, get every click.
 */
const switches = `[aria-pressed], :is([aria-expanded], [aria-controls]):not(input), summary, select, .emjClick,
  label:has([type=checkbox]), .ov-recipient, .ov-choice, vaadin-date-picker:not(:has(:hover))`;
const controls = `${switches}, button, a, label, vaadin-button, vaadin-date-picker, .ov-item,
  [role=option], [role=treeitem], [role=menuitem], [role=tab]`;
/** Rows that can take the place of one another and have the same buttons. Their text tells them apart. */
const rows = ".ov-item, .ov-transfer, .ov-writing-on, .ov-offer, #BroadcastWindow";
/**
 * Windows that can take the place of one another, too. They are compared as elements, since their text changes while
 * they are used.
 */
const boxes = "vaadin-confirm-dialog, vaadin-dialog";

/**
 * The control under the first click, with its label at that time: many buttons change their label when they are
 * clicked.
 */
let first: { name: string; box: Element | null } | undefined;

/** If the page was busy, a user needs up to this long to notice that it has responded. */
const maxReactionMs = 300;
/** The position of the last click, and the time until which its user may not have noticed a response. */
let lastClick = { unnoticedUntil: Number.NEGATIVE_INFINITY, x: 0, y: 0 };
/**
 * Whether the current click repeats the last one because the page was busy and the user saw no response. Such a click
 * counts as the second of a double-click, however late it is.
 */
let isImpatient = false;

function describe(control: HTMLElement): NonNullable<typeof first> {
  const { localName, id, ariaLabel, title, textContent, parentElement } = control;
  const label = `${ariaLabel || title || textContent}`.replace(/\d+/g, "");
  const row = parentElement?.closest(rows)?.textContent ?? "";
  return { name: `${localName}#${id} ${label} ${row}`, box: control.closest(boxes) };
}

function dropSecondClick(event: MouseEvent): void {
  const control = (event.target as Partial<Element>).closest?.<HTMLElement>(controls);
  const current = control ? describe(control) : undefined;
  const { type, detail, timeStamp, x, y } = event;
  if (type === "mousedown")
    isImpatient = timeStamp < lastClick.unnoticedUntil && Math.hypot(x - lastClick.x, y - lastClick.y) < 5;
  if (detail !== 2 && !(detail && isImpatient)) {
    if (type === "mousedown") first = current;
    else if (detail) {
      const now = performance.now();
      lastClick = { unnoticedUntil: now + Math.min(now - timeStamp, maxReactionMs), x, y };
    }
    return;
  }
  const isSame = current?.name === first?.name && current?.box === first?.box;
  if (!first || (isSame && !control?.matches(switches))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

for (const type of ["mousedown", "click", "dblclick"] as const) {
  globalThis.addEventListener?.(type, dropSecondClick, { capture: true });
}
