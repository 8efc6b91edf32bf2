import { ovConst } from "../../service/ovConst.ts";

/** A change of the text: at `start`, `inserted` has replaced `removed`. */
interface Change {
  start: number;
  removed: string;
  inserted: string;
}

interface History {
  changes: Change[];
  /** How many of the changes are in the text. The others have been undone. */
  done: number;
  /** The text after the last known change. */
  text: string;
  /** The kind of the last change, such as "insertText". */
  lastType: string;
}

/**
 * Undoes and redoes changes of the input. The browser's own history is the same for all dialogs: text deleted in one
 * would come back in the next one, for other people to read. It also loses text that was typed after everything had
 * been deleted. `editedMessage` returns the number of the message that is being edited, if any. Returns the function
 * that forgets all changes.
 */
export function undoHistory(input: HTMLTextAreaElement, editedMessage: () => number | undefined): () => void {
  /** By the number of the edited message. The draft of a new message has the key `undefined`. */
  const histories = new Map<number | undefined, History>();
  let history: History;

  function restart(): void {
    histories.clear();
    checkText();
  }

  /** Finds the history of the text. If a script has set the text, the earlier changes no longer fit. */
  function checkText(): void {
    const text = input.value;
    const edited = editedMessage();
    const known = histories.get(edited);
    history = known?.text === text ? known : { changes: [], done: 0, text, lastType: "" };
    histories.set(edited, history);
  }

  function step(isUndo: boolean): void {
    checkText();
    const change = history.changes[isUndo ? history.done - 1 : history.done];
    if (!change) return;
    history.done += isUndo ? -1 : 1;
    history.lastType = "";
    const { start, removed, inserted } = change;
    const [before, after] = isUndo ? [inserted, removed] : [removed, inserted];
    input.setRangeText(after, start, start + before.length, "end");
    history.text = input.value;
    // Scrolls to the caret.
    input.blur();
    input.focus();
    input.dispatchEvent(new Event("input"));
  }

  function record(type: string): void {
    const change = changeBetween(history.text, input.value, input.selectionEnd);
    const { start, removed, inserted } = change;
    if (!removed && !inserted) return;
    const { changes } = history;
    history.text = input.value;
    changes.length = history.done;
    const last = type === history.lastType ? changes.at(-1) : undefined;
    history.lastType = type;
    // Typed characters are undone by words, and deleted ones together.
    const isSameWord = last && !removed && start === last.start + last.inserted.length && !/\s$/.test(last.inserted);
    if (isSameWord && type === "insertText") last.inserted += inserted;
    else if (type === "deleteContentBackward" && last && start + removed.length === last.start) {
      last.start = start;
      last.removed = removed + last.removed;
    } else if (type === "deleteContentForward" && last && start === last.start) last.removed += removed;
    else history.done = changes.push(change);
  }

  restart();
  input.addEventListener("beforeinput", ({ isComposing }) => isComposing || checkText());
  input.addEventListener("compositionstart", checkText);
  input.addEventListener("input", (event) => {
    if (event instanceof InputEvent && !event.isComposing) record(event.inputType);
  });
  input.addEventListener("compositionend", () => record(""));
  // Not on the input: after a click on a message, the same key first returns the focus there.
  document.addEventListener("keydown", (event) => {
    const { keyCode, ctrlKey, metaKey, shiftKey, altKey } = event;
    const { z, y } = ovConst.keyCodes;
    if (document.activeElement !== input || ctrlKey === metaKey || altKey || (keyCode !== z && keyCode !== y)) return;
    event.preventDefault();
    step(keyCode === z && !shiftKey);
  });
  document.addEventListener("beforeinput", (event) => {
    if (!/^history/.test(event.inputType)) return;
    const { activeElement } = document;
    const field = event.target as Element;
    // A click on a message takes the focus from the input.
    const isMeant = activeElement === field || (activeElement === document.body && field.checkVisibility());
    // When everything in a field is undone, the browser goes on with the one before, even if that is hidden.
    if (field === input || !isMeant) event.preventDefault();
    // From the menu of macOS.
    if (field === input && isMeant) step(event.inputType === "historyUndo");
  });
  return restart;
}

/** Finds the change that ends at the caret. The text alone doesn't tell which of two equal characters was typed. */
function changeBetween(before: string, after: string, caret: number): Change {
  const max = Math.min(before.length, after.length);
  let rest = 0;
  while (
    rest < Math.min(max, after.length - caret) &&
    before.charCodeAt(before.length - rest - 1) === after.charCodeAt(after.length - rest - 1)
  )
    rest++;
  let start = 0;
  while (start < max - rest && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  return {
    start,
    removed: before.slice(start, before.length - rest),
    inserted: after.slice(start, after.length - rest),
  };
}
