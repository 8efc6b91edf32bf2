/** Tools for page elements and text fields. */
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

/** Selects `length` characters from the position on. With 0, it only moves the caret. */
function setCaretPosition(field: TextField, position: number, length = 0): void {
  field.setSelectionRange(position, position + length);
}

/**
 * Replaces the selection as if the text were typed, so that it can be undone. Returns the position of the caret, which
 * is after the text. In a field without the focus, it also replaces the last `erased` characters before the selection.
 */
function insertAtCursor(field: TextField, text: string, erased = 0): number {
  const end = field.value.length;
  const lengthAfter = end - (field.selectionEnd ?? end);
  // Scripted changes don't raise this event, but the undo history needs it to know the text before them.
  field.dispatchEvent(new InputEvent("beforeinput", { data: text }));
  if (document.activeElement === field) {
    // With "insertText", each line takes longer than the one before: a minute for a few thousand lines.
    document.execCommand("insertHTML", false, escapeMarkup(text));
  } else {
    field.setRangeText(text, (field.selectionStart ?? end) - erased, end - lengthAfter, "end");
    field.dispatchEvent(new InputEvent("input", { inputType: "insertText" }));
  }
  setCaretPosition(field, field.value.length - lengthAfter);
  return getCaretPosition(field);
}

interface TextSelection {
  selectionStart: number;
  selectionEnd: number;
  /** The text before, in and after the selection. Missing if nothing is selected. */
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

/** Disables the browser's context menu, except in text fields. */
function disableContextMenu(view: Element): void {
  view.addEventListener("contextmenu", (event) => {
    const [inner] = event.composedPath();
    if (!(inner instanceof HTMLInputElement) && !(inner instanceof HTMLTextAreaElement)) event.preventDefault();
  });
}

/** Whether the whole text is one link: with a scheme, or with a known top-level domain. */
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
