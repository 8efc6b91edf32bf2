import { CMD } from "../../../modules/cmd/cmd.ts";
import type { HotkeyBinding } from "../../../modules/ovtools/ovService/hotkeyManager.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions, dialogActions, headButtons, inputButtons } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { lastOwnText, mayEdit } from "../../service/ovMessageRender/drawnMessages.ts";
import type { Action, ContributionPoint } from "../../ui/contributions.ts";
import { awaitResult, isConversationInputEnabled } from "../../ui/keyboardFocus.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { changeLayout } from "./keyboardLayouts.ts";
import type { Conversation } from "./openDialog.ts";
import type { Quoting } from "./quoting.ts";
import type { SentTextHistory } from "./sentTextHistory.ts";

interface Parts {
  recalled: SentTextHistory;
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
    if (!isVisible || !isConversationInputEnabled() || !dialog || dialog.isConference) return;
    if (!ovService.checkRights(CMD.RS.QAllowRedirectDialogs)) return;
    awaitResult();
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
    // The browser has a search of its own, which would come up over a box.
    { key: keys.f, ctrlKey: true, func: search, skipDefault: true },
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
    // In a dialog that has come up by itself nobody means to call or to send anything.
    if (
      !dialog ||
      !isVisible ||
      !isConversationInputEnabled() ||
      !place.offered(dialog).includes(action) ||
      action.isDisabled?.(dialog)
    )
      return;
    action.run?.(dialog);
  }

  const bind = scheduleDraw(() => {
    const bindings = places.flatMap((place) =>
      place.items.flatMap((action) => (action.key ? [{ ...action.key, func: () => press(place, action) }] : [])),
    );
    hotKeyDispatcher.removePreset(name);
    hotKeyDispatcher.addPreset(name, bindings, document);
  });
  for (const place of places) place.addEventListener("change", bind);
  bind();
}
