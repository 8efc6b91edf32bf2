import { CMD } from "../../../modules/cmd/cmd.ts";
import type { HotkeyBinding } from "../../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions, dialogActions, headButtons, inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { isFilledByPictures } from "../../service/looking.ts";
import { ovConst } from "../../service/ovConst.ts";
import { lastOwnText, mayEdit } from "../../service/ovMessageRender/drawnMessages.ts";
import type { Action, ContributionPoint } from "../../ui/contributions.ts";
import { drawSoon } from "../../ui/drawSoon.ts";
import { isPageCovered } from "../../ui/pageWindow.ts";
import { refuseWords } from "../../ui/passTyping.ts";
import { awaitWindow, isTypingAhead } from "../../ui/typedAhead.ts";
import { changeLayout } from "./keyboardLayouts.ts";
import type { Conversation } from "./openDialog.ts";
import type { Quoting } from "./quoting.ts";
import type { RecalledTexts } from "./recalledTexts.ts";

interface Parts {
  recalled: RecalledTexts;
  quotes: Quoting;
  send(): void;
  /** What was sent last is not among the messages yet. */
  isSending(): boolean;
  scrollDown(): void;
  wantOlder(): void;
  search(): void;
  /** Goes from the input to the messages. */
  toMessages(): void;
  /** The text was changed by a key that types nothing. */
  keepDraft(): void;
}

const keys = ovConst.keyCodes;
/** Where somebody writes. The pages of the server have fields of their own. */
const writable = "input:not([type=checkbox], [type=file]), textarea, iframe";
/** The controls of calls and conferences lie over the page. */
const callPlaces = ".floating-cpanel-host, .ov-media-window";
/** Where letters have no other meaning. A menu or a question that has had its answer keeps the focus while it fades away. */
const idlePlaces = `body, .ov-window, :is(#ChatWrapper, .ov-window, ${callPlaces}) :not(${writable}, option),
  :is(vaadin-context-menu, vaadin-confirm-dialog):not([opened]) *`;
/** What is written in a window over the page, or on a page that stands in place of the conversation, such as a broadcast. */
const windowText = ".ov-window textarea";
const pageText = "main > :not([hidden]) > .ov-page textarea";
/** Those that have no use for the keyboard. In lists the arrows go on from them, and a blank halts what is played. */
const buttons = `:is(#ChatWrapper, ${callPlaces}) :is(button, vaadin-button):not(.ov-long-list *, .ov-frames *, select *)`;
/** Given by a handler that leaves the key to the browser. */
const letPass = true;

/** The keys of the conversation: those in the input, and those that work from anywhere in the window. */
export function registerHotKeys(conversation: Conversation, parts: Parts): void {
  const { root, input } = conversation;
  const { send, isSending, search, scrollDown, wantOlder, toMessages, keepDraft, quotes, recalled } = parts;

  function editLast(): boolean {
    const { dialog, frame } = conversation;
    // The last one in view may be an older one than is meant.
    const last = input.value.trim() || isSending() ? undefined : lastOwnText(frame);
    if (!dialog || !last || !mayEdit(last, dialog.isConference)) return letPass;
    quotes.edit(last);
    return !letPass;
  }

  function recall(older: boolean): void {
    const text = conversation.dialog && recalled.recall(conversation.dialog.id, input.value, older);
    if (text === undefined) return;
    // What stood there comes back when this is undone.
    input.select();
    conversation.insert(text);
  }

  function convert(): void {
    const { selectionStart, selectionEnd, value } = input;
    const isPart = selectionStart !== selectionEnd;
    const [start, end] = isPart ? [selectionStart, selectionEnd] : [0, value.length];
    input.setRangeText(changeLayout(value.slice(start, end), ovConst.Lang), start, end, "preserve");
    input.setSelectionRange(isPart ? start : selectionEnd, selectionEnd);
    keepDraft();
  }

  /** Hands the partner over to a colleague. */
  async function redirect(): Promise<void> {
    const { dialog, isVisible } = conversation;
    if (!isVisible || !dialog || dialog.isConference || !ovService.checkRights(CMD.RS.QAllowRedirectDialogs)) return;
    // Whoever presses the key again, since nothing has come up yet, means one window.
    if (isTypingAhead()) return;
    awaitWindow();
    const { redirectPartner } = await import("../privateInfo/redirect.ts");
    redirectPartner(root, dialog.number);
  }

  function turnPage(direction: number): void {
    // First: it halts whatever moves the messages.
    if (direction < 0) wantOlder();
    const frame = conversation.frame?.element;
    frame?.scrollBy({ top: direction * frame.clientHeight * 0.85, behavior: "smooth" });
  }

  /** Held down, the key answered a question, or closed a window, that lay over the input. */
  function sendOnce({ repeat }: KeyboardEvent): void {
    if (!repeat) send();
  }

  const inInput: HotkeyBinding[] = [
    // While a box lies over the window, Enter means the box, and leaves the text alone.
    { key: keys.enter, func: sendOnce, skipDefault: true },
    {
      key: keys.enter,
      ctrlKey: true,
      func: (event) =>
        Number(ovConst.ClientSettings.GeneralCtrlEnterSend) ? sendOnce(event) : conversation.insert("\n"),
    },
    // The caret goes to the end of the text, and the messages stay where they are.
    { key: keys.end, ctrlKey: true, func: () => letPass },
    { key: keys.aup, func: editLast },
    { key: keys.aup, ctrlKey: true, func: toMessages },
    { key: keys.aup, altKey: true, func: () => recall(true) },
    { key: keys.adown, altKey: true, func: () => recall(false) },
    { key: keys.f8, func: convert },
    { key: keys.pageup, func: () => turnPage(-1) },
    { key: keys.pagedown, func: () => turnPage(1) },
  ];

  const anywhere: HotkeyBinding[] = [
    { key: keys.end, ctrlKey: true, func: () => conversation.isVisible && scrollDown() },
    {
      key: keys.f9,
      ctrlKey: true,
      func: () => {
        if (ovService.checkRights(CMD.RS.QBroadcasts)) root.$broadcast("selectDialog", ["SendBroadcast"]);
      },
    },
    { key: keys.f, ctrlKey: true, func: search },
    {
      key: keys.f,
      altKey: true,
      shiftKey: true,
      func: () => {
        if (ovService.checkRights(CMD.RS.QAllowFindUsersTool)) root.$broadcast("showGlobalSearch");
      },
    },
    { key: keys.f6, func: redirect },
    {
      key: keys.gravis,
      ctrlKey: true,
      // Esc closes it with the menu.
      func: () => {
        root.$broadcast("showHideMenu", [true]);
        root.$broadcast("setChatViewAndTools", [{ frame: "Terminal" }]);
      },
    },
    // The browser would load the page anew.
    { key: keys.f5, func: () => {} },
  ];

  /** Where letters go that have no other meaning. */
  function textInView(): HTMLTextAreaElement | undefined {
    const other = document.querySelector<HTMLTextAreaElement>(isPageCovered() ? windowText : pageText);
    return other ?? (conversation.isVisible && !isPageCovered() ? input : undefined);
  }

  // Whoever begins to write or pastes means the input, also after a click on a message or a button of the window.
  document.addEventListener("keydown", ({ key, code, ctrlKey, shiftKey, altKey, metaKey }) => {
    const isTyped = key.length === 1 && key !== " " && !ctrlKey;
    const isPaste = (code === "KeyV" && ctrlKey) || (key === "Insert" && shiftKey);
    if (altKey || metaKey || !(isTyped || isPaste) || isFilledByPictures()) return;
    if (document.activeElement?.matches(idlePlaces)) textInView()?.focus({ preventScroll: true });
  });
  /** Has had the keyboard since the mouse pressed it. */
  let pressed: Element | null = null;
  const press = ({ detail }: MouseEvent) => {
    pressed = detail ? document.activeElement : null;
  };
  document.addEventListener("click", press, { capture: true });
  // The next blank is for the text, too, and doesn't press the same once more. Lists beside a conversation keep it.
  const goOn = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    const before = document.activeElement;
    // What was pressed may be gone.
    const isPressed = pressed !== null && (before === pressed || before === document.body);
    pressed = null;
    if (!["Enter", " "].includes(key) || ctrlKey || altKey || metaKey || isFilledByPictures()) return;
    if (!before?.matches(idlePlaces)) return;
    const field = textInView();
    // A select finds its choices by their words.
    if (!field) return before.matches("select") ? undefined : refuseWords(event);
    // Enter would send it. Only whoever has muted himself, or the like, means that.
    const isSent = key === "Enter" && before.closest(callPlaces) !== null;
    const isWrittenOn = key === " " && !before.closest(".ov-long-list, .ov-frames");
    const isMeant = field !== input || (input.value && (isSent || isWrittenOn));
    if (!isPressed || !isMeant) return;
    field.focus({ preventScroll: true });
    event.stopImmediatePropagation();
    if (isSent && !field.dispatchEvent(new KeyboardEvent("keydown", event))) event.preventDefault();
  };
  document.addEventListener("keydown", goOn, { capture: true });
  // Whoever has chosen a day with the mouse is through with its field: what he writes next is lost there.
  document.addEventListener("date-tap", () => textInView()?.focus({ preventScroll: true }));
  // A click on a button of the window leaves the keyboard to whoever writes: his next blank would press it once more.
  document.addEventListener("mousedown", (event) => {
    const target = event.target as Element;
    const { activeElement } = document;
    // An impatient click ends no wait, unless it is for another field.
    if (isTypingAhead()) {
      if (!target.closest(`${writable}, select`)) event.preventDefault();
      return;
    }
    // A form may wait for its field to be left; a call doesn't.
    const writes = activeElement === input || (activeElement?.matches(writable) && target.closest(callPlaces));
    // Nobody writes behind pictures that fill the window, and no button there needs the keyboard.
    if (isFilledByPictures() ? activeElement !== document.body : !writes) return;
    if (target.closest(buttons)) event.preventDefault();
    // The input has it back when the pictures are smaller again.
    if (target.closest("#minMaxScreen")) (activeElement as HTMLElement).blur();
    if (!target.closest("#ChatWrapper label:has([type=checkbox])")) return;
    // A switch takes it with the click.
    target.addEventListener("click", () => setTimeout(() => conversation.focus()), { once: true });
  });
  root.hotKeyDispatcher.addPreset("ChatFrame", inInput, input);
  root.hotKeyDispatcher.addPreset("ChatFrameglobal", anywhere, document);
  bindActions(conversation);
}

/** Where the open dialog has buttons and menus. */
const places: readonly ContributionPoint<OpenDialog, Action<OpenDialog>>[] = [
  dialogActions,
  headButtons,
  inputButtons,
  attachActions,
];

/** The keys of all that can be done with the open dialog, as far as it is offered there. */
function bindActions(conversation: Conversation): void {
  const { hotKeyDispatcher } = conversation.root;
  const name = "ChatFrameActions";

  function press(place: (typeof places)[number], action: Action<OpenDialog>): void {
    const { dialog, isVisible } = conversation;
    if (!dialog || !isVisible || !place.offered(dialog).includes(action) || action.isDisabled?.(dialog)) return;
    action.run?.(dialog);
  }

  const bind = drawSoon(() => {
    const bindings = places.flatMap((place) =>
      place.items.flatMap((action) => (action.key ? [{ ...action.key, func: () => press(place, action) }] : [])),
    );
    hotKeyDispatcher.removePreset(name);
    hotKeyDispatcher.addPreset(name, bindings, document);
  });
  for (const place of places) place.addEventListener("change", bind);
  bind();
}
