/** Small tools for elements of the page and for text fields. */
import { escapeMarkup } from "../../../../source/ui/markup.ts";
import { isKnownHost } from "../linkRules.ts";

declare module "../ovServices.ts" {
  interface OvService extends PageMembers {}
}
type PageMembers = typeof pageMembers;

type TextField = HTMLInputElement | HTMLTextAreaElement;

function showView(element: Element | null | undefined): void {
  element?.classList.remove("hidden");
}

function hideView(element: Element | null | undefined): void {
  element?.classList.add("hidden");
}

function getCaretPosition(field: TextField): number {
  return field.selectionStart ?? 0;
}

/** Selects a number of characters from the position on, or puts the caret there. */
function setCaretPosition(field: TextField, position: number, length = 0): void {
  field.setSelectionRange(position, position + length);
}

/**
 * Puts a text in the place of the selection, as if it were typed: it can be undone. Gives the place of the caret, which stands
 * behind it.
 */
function insertAtCursor(field: TextField, text: string): number {
  const end = field.value.length;
  const behind = end - (field.selectionEnd ?? end);
  if (document.activeElement === field) {
    // As "insertText" each line would take longer than the one before: a minute for some thousand.
    document.execCommand("insertHTML", false, escapeMarkup(text));
  } else {
    field.setRangeText(text, field.selectionStart ?? end, end - behind, "end");
    field.dispatchEvent(new Event("input"));
  }
  setCaretPosition(field, field.value.length - behind);
  return getCaretPosition(field);
}

interface TextSelection {
  selectionStart: number;
  selectionEnd: number;
  /** The text before, inside and behind the selection; absent when nothing is selected. */
  prefix?: string;
  infix?: string;
  postfix?: string;
}

function getSelectedText({ selectionStart, selectionEnd, value }: TextField): TextSelection {
  const start = selectionStart ?? 0;
  const end = selectionEnd ?? start;
  const parts = { prefix: value.slice(0, start), infix: value.slice(start, end), postfix: value.slice(end) };
  return { selectionStart: start, selectionEnd: end, ...(start !== end && parts) };
}

function setSelectionText(field: TextField, start: number, end: number): void {
  field.setSelectionRange(Math.min(start, end), end);
}

/** Leaves the browser's own menu to text fields: lists and panels show theirs, or none. */
function disableContextMenu(view: Element): void {
  view.addEventListener("contextmenu", (event) => {
    const [inner] = event.composedPath();
    if (!(inner instanceof HTMLInputElement) && !(inner instanceof HTMLTextAreaElement)) event.preventDefault();
  });
}

/** Whether the whole of a typed text is one link: with a scheme, or a host of a well-known domain. */
function CheckLink(text: string): boolean {
  if (/^[a-z\d][a-z\d.-]*:\/\/[^\s<>()[\]|]+$/i.test(text)) return true;
  const [, host] = /^([^\s/;?#]+)(?:[/;][^#?<>\s]*)?(?:\?[^#<>\s]*)?(?:#[^<>\s]*)?$/.exec(text) ?? [];
  return host !== undefined && isKnownHost(host);
}

export const pageMembers = {
  showView,
  hideView,
  getCaretPosition,
  setCaretPosition,
  insertAtCursor,
  getSelectedText,
  setSelectionText,
  disableContextMenu,
  CheckLink,
};
