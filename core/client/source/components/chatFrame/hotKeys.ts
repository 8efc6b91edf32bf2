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
  sentTexts: SentTextHistory;
  quotes: Quoting;
  send(): void;
  /** Whether the last message is still being sent, and so isn't among the drawn ones. */
  isSending(): boolean;
  scrollDown(): void;
  /** Scrolls the messages by almost a whole view: up (-1) or down (1). */
  turnPage(direction: -1 | 1): void;
  search(): void;
  /** Moves the focus from the input to the messages. */
  focusMessages(): void;
}

const keys = ovConst.keyCodes;
/** Returned by handlers that leave the key to the browser. */
const passThrough = true;

/** Registers the hotkeys of the conversation: those of the input, and those that work in the whole window. */
export function registerHotKeys(conversation: Conversation, parts: Parts): void {
  const { root, input } = conversation;
  const { send, isSending, search, scrollDown, turnPage, focusMessages, quotes, sentTexts } = parts;

  function editLast(): boolean {
    const { dialog, frame } = conversation;
    // While a message is being sent, the last drawn one is older than the one that the user means.
    if (input.value.trim() || isSending()) return passThrough;
    conversation.renderer.drawPending();
    const last = lastOwnText(frame);
    if (!dialog || !last || !mayEdit(last, dialog.isConference)) return passThrough;
    quotes.edit(last);
    return !passThrough;
  }

  function recall(older: boolean): void {
    const text = conversation.dialog && sentTexts.recall(conversation.dialog.id, input.value, older);
    if (text === undefined) return;
    // Replaces the text in a way that undo can revert.
    input.select();
    conversation.insert(text);
  }

  function convertLayout(): void {
    const { selectionStart, selectionEnd, scrollTop, value } = input;
    const isPart = selectionStart !== selectionEnd;
    if (!isPart) input.select();
    const text = isPart ? value.slice(selectionStart, selectionEnd) : value;
    conversation.insert(changeLayout(text, ovConst.Lang));
    input.setSelectionRange(isPart ? selectionStart : selectionEnd, selectionEnd);
    input.scrollTop = scrollTop;
  }

  /** Redirects the partner to a colleague. */
  async function redirect(): Promise<void> {
    const { dialog, isVisible } = conversation;
    if (!isVisible || !isConversationInputEnabled() || !dialog || dialog.isConference) return;
    if (!ovService.checkRights(CMD.RS.QAllowRedirectDialogs)) return;
    awaitResult();
    const { redirectPartner } = await import("../privateInfo/redirect.ts");
    redirectPartner(root, dialog.number);
  }

  /** Ignores a key that is held down: it may have confirmed or closed a dialog box over the input. */
  function sendOnce({ repeat }: KeyboardEvent): void {
    if (!repeat) send();
  }

  const inInput: HotkeyBinding[] = [
    // While a dialog box is open, Enter confirms it and leaves the text alone.
    { key: keys.enter, func: sendOnce, skipDefault: true },
    {
      key: keys.enter,
      ctrlKey: true,
      func: (event) =>
        Number(ovConst.ClientSettings.GeneralCtrlEnterSend) ? sendOnce(event) : conversation.insert("\n"),
    },
    { key: keys.aup, func: editLast },
    { key: keys.aup, ctrlKey: true, func: focusMessages },
    { key: keys.aup, altKey: true, func: () => recall(true) },
    { key: keys.adown, altKey: true, func: () => recall(false) },
    { key: keys.f8, func: convertLayout },
    { key: keys.pageup, func: () => turnPage(-1) },
    { key: keys.pagedown, func: () => turnPage(1) },
  ];

  const anywhere: HotkeyBinding[] = [
    {
      key: keys.end,
      ctrlKey: true,
      func: ({ target }) => {
        // In a text, the key moves the caret to the end and doesn't scroll the messages.
        if ((target as Element).closest("textarea, .ov-free-window")) return passThrough;
        return conversation.isVisible && scrollDown();
      },
    },
    {
      key: keys.f9,
      ctrlKey: true,
      func: () => {
        if (ovService.checkRights(CMD.RS.QBroadcasts)) root.$broadcast("selectDialog", ["SendBroadcast"]);
      },
    },
    // Prevents the browser's own search, which would open over a dialog box.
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
      // Opens the menu as well, so that Esc closes both.
      func: () => {
        root.$broadcast("showHideMenu", [true]);
        root.$broadcast("setChatViewAndTools", [{ frame: "Terminal" }]);
      },
    },
    // Prevents a reload of the page.
    { key: keys.f5, func: () => {} },
  ];

  root.hotKeyDispatcher.addPreset("ChatFrame", inInput, input);
  root.hotKeyDispatcher.addPreset("ChatFrameglobal", anywhere, document);
  bindActions(conversation);
}

/** The buttons and menus of the open dialog. */
const actionPoints: readonly ContributionPoint<OpenDialog, Action<OpenDialog>>[] = [
  dialogActions,
  headButtons,
  inputButtons,
  attachActions,
];

/** Binds the hotkeys of all actions for the open dialog. They only work while the action is offered. */
function bindActions(conversation: Conversation): void {
  const { hotKeyDispatcher } = conversation.root;
  const name = "ChatFrameActions";

  function press(point: (typeof actionPoints)[number], action: Action<OpenDialog>): void {
    const { dialog, isVisible } = conversation;
    // In a dialog that has opened by itself, the key was meant for something else.
    if (
      !dialog ||
      !isVisible ||
      !isConversationInputEnabled() ||
      !point.offered(dialog).includes(action) ||
      action.isDisabled?.(dialog)
    )
      return;
    action.run?.(dialog);
  }

  const bind = scheduleDraw(() => {
    const bindings = actionPoints.flatMap((point) =>
      point.items.flatMap((action) => (action.key ? [{ ...action.key, func: () => press(point, action) }] : [])),
    );
    hotKeyDispatcher.removePreset(name);
    hotKeyDispatcher.addPreset(name, bindings, document);
  });
  for (const point of actionPoints) point.addEventListener("change", bind);
  bind();
}
