/** Whoever asks for a page or a window may type on before it is here: what he types waits in a field of its own. */
let field: HTMLTextAreaElement | undefined;
let lastTyped = 0;

function waitIn(place: HTMLElement): void {
  field?.remove();
  field = document.createElement("textarea");
  field.className = "ov-hidden";
  const type = () => {
    lastTyped = performance.now();
  };
  field.addEventListener("input", type);
  // Whoever waits is about to type.
  type();
  place.append(field);
  field.focus();
}

/** What was typed, if it is for this place: the wait is over. */
function takeFrom(place: HTMLElement): string {
  if (field?.parentElement !== place) return "";
  field.remove();
  return field.value;
}

/** Puts it into the field of this place that has the focus. */
export function insertTyped(typed: string, place: HTMLElement): void {
  // To insert nothing would delete what is selected there.
  if (typed && place.contains(document.activeElement)) document.execCommand("insertText", false, typed);
}

/** The keyboard waits for what is to come into this place, unless it is in use elsewhere. */
export function typeAhead(place: HTMLElement): void {
  const { activeElement, body } = document;
  if (activeElement === body || !activeElement?.checkVisibility()) waitIn(place);
}

/** Shows what has come. What was typed goes into the field that has the focus there. */
export function showWithTyped(place: HTMLElement, show: () => void): void {
  const typed = takeFrom(place);
  show();
  insertTyped(typed, place);
}

/** What has not come by then is not coming, in milliseconds. As long a request covers the page (`lockPatience`). */
const patience = 15_000;
/** Whoever has typed nothing for so long has come to the end of his sentence. */
const pause = 2000;
let before: HTMLElement | undefined;
let handBack: ((typed: string) => void) | undefined;
let givingUp: ReturnType<typeof setTimeout>;

/**
 * The window that the user has asked for has the keyboard at once: a password for it must not reach his partner. `unused`
 * gets what was typed for something that doesn't come.
 */
export function awaitWindow(unused?: (typed: string) => void): void {
  const { activeElement, body } = document;
  if (activeElement === field) return;
  before = activeElement as HTMLElement;
  handBack = unused;
  waitIn(body);
  clearTimeout(givingUp);
  givingUp = setTimeout(giveUp, patience);
}

/** Nothing comes. The rest of a sentence that was for it is not for the partner of the open dialog. */
export function giveUp(): void {
  clearTimeout(givingUp);
  if (isTypingAhead() && performance.now() - lastTyped < pause) {
    givingUp = setTimeout(giveUp, pause);
    return;
  }
  const typed = stopAwaiting().trim();
  if (typed) handBack?.(typed);
}

/** The system's chooser of files takes the keyboard from this window. What was typed before that is nobody's text. */
export function awaitChooser(): void {
  awaitWindow();
  addEventListener("blur", stopAwaiting, { once: true });
}

/** What is typed now is for something that is still to come. */
export const isTypingAhead = (): boolean => field !== undefined && document.activeElement === field;

/** Whoever writes elsewhere meanwhile is not led away by what he has asked for. */
export const hasGoneOn = (): boolean =>
  !isTypingAhead() && document.activeElement?.matches("input, textarea, iframe") === true;

/** Gives the keyboard back to where it was, and answers what was typed. */
export function stopAwaiting(): string {
  const { activeElement, body } = document;
  const isInUse = activeElement === field && activeElement?.parentElement === body;
  const typed = takeFrom(body);
  if (isInUse) before?.focus({ preventScroll: true });
  return typed;
}
