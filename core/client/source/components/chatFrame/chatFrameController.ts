import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { DialogType, OpenDialog } from "../../service/dialogIds.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { ovChatBackground } from "../../service/ovChatBackground.ts";
import type { OvMessageRender } from "../../service/ovMessageRender/index.ts";
import { registerView } from "../../service/views.ts";
import { disableConversationInput, enableConversationInput, isUserInitiated } from "../../ui/keyboardFocus.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { isPageCovered } from "../../ui/unsolicited.ts";
import { addComposerTools } from "../composing/composerTools.ts";
import { addGeoposition } from "../geoposition/mapAction.ts";
import { addVoiceMessages } from "../voiceMessage/voiceAction.ts";
import { addAttachMenu } from "./attachMenu.ts";
import { listenToClicks } from "./chatClicks.ts";
import { composer } from "./composer.ts";
import { addDialogActions } from "./dialogActions.ts";
import { findBar } from "./findBar.ts";
import { conversationHead } from "./head.ts";
import { registerHotKeys } from "./hotKeys.ts";
import { lockInput } from "./inputLock.ts";
import { addMessageActions } from "./messageActions.ts";
import { messageKeys } from "./messageKeys.ts";
import { messageMenu } from "./messageMenu.ts";
import { messagesArea } from "./messagesArea.ts";
import { type Conversation, currentDialog, runningMedia } from "./openDialog.ts";
import { addPluginComposerApi } from "./pluginAccess.ts";
import { recoverUnsentTexts } from "./removedDialogs.ts";
import { conversationStrips } from "./strips.ts";
import { typing } from "./typing.ts";
import { drawPane } from "./view.ts";
import "./events.ts";
import { keepTypingFocus } from "./typingFocus.ts";

interface Parts {
  renderer: OvMessageRender;
  emojiList: OvEmojiList;
  outbox: Outbox;
}

/** The conversation in the middle of the window. It shows one private or conference dialog at a time. */
export function chatFrameController(root: RootScope, { renderer, emojiList, outbox }: Parts): void {
  const frames = renderer.framesList;
  const input = document.createElement("textarea");
  input.id = "enterChatTextChatFrame";
  let container: HTMLElement | undefined;
  let dialog: OpenDialog | undefined;

  const draw = scheduleDraw(drawNow);
  const conversation: Conversation = {
    root,
    renderer,
    input,
    get dialog() {
      return dialog;
    },
    get frame() {
      return dialog && frames.get(dialog.id, true);
    },
    get isVisible() {
      return dialog !== undefined && container?.hidden === false;
    },
    focus(caret) {
      if (!conversation.isVisible || isPageCovered()) return;
      input.focus({ preventScroll: true });
      if (caret !== undefined) input.setSelectionRange(caret, caret);
    },
    insert(text) {
      conversation.focus();
      ovService.insertAtCursor(input, text);
    },
    draw,
  };
  const drawHead = conversationHead(conversation);
  const strips = conversationStrips(conversation);
  const messages = messagesArea(conversation);
  const typingState = typing(conversation);
  const search = findBar(conversation);
  const background = ovChatBackground(root, { canvas: messages.output, frame: () => conversation.frame?.element });
  const writing = composer(conversation, { outbox, emojiList });

  function drawNow(): void {
    if (!container) return;
    drawPane(container, {
      head: drawHead(),
      above: strips("above"),
      messages: messages.draw(strips("over")),
      below: strips("below"),
      typist: typingState.typist,
      loading: messages.drawLoading(),
      composer: writing.draw(),
      isOpen: dialog !== undefined,
    });
  }

  function leave(): void {
    if (!dialog) return;
    closeMenu();
    search.close();
    writing.leave();
    conversation.frame?.hide();
  }

  function open(next: OpenDialog | undefined): void {
    const isSame = next?.id === dialog?.id;
    if (!isSame) leave();
    dialog = next;
    // A dialog that opens by itself takes no input until the user has clicked or tabbed into it.
    if (next && isUserInitiated()) enableConversationInput();
    else if (!isSame) disableConversationInput();
    draw();
    if (isSame || !next) return;
    messages.restart();
    typingState.restart();
    writing.start(next);
  }

  function rename(type: DialogType, id: number, title = dialog?.title, topic = ""): void {
    if (!dialog || !title || `${type}-${id}` !== dialog.id) return;
    dialog = { ...dialog, title, topic };
    draw();
  }

  registerView(root, "ChatFrame", {
    show(element) {
      container = element;
      // Drawn synchronously: the frame needs its size, and the input gets the focus next.
      drawNow();
      messages.show();
      if (dialog) void background.apply(dialog.id);
      writing.show();
    },
    hide: leave,
  });
  root.$on("fillChatFrame", (_event, about) => open(currentDialog(root, ...about)));
  root.$on("removeFrameChat", (_event, [type, id]) => {
    const closed = `${type}-${id}`;
    if (closed === dialog?.id) open(undefined);
    frames.remove(closed);
  });
  root.$on("addOrUpdateConfDialogs", (_event, [{ UID, ConfName, ConfTopic }]) =>
    rename("UID", UID, ConfName, ConfTopic),
  );
  root.$on("addOrUpdatePrivateDialog", (_event, [{ UIN, DisplayName }]) => rename("UIN", UIN, DisplayName));
  root.$on("updateDialogInfo", (_event, [uin, { DisplayName }]) => rename("UIN", uin, DisplayName));
  // The model of the conferences has handled this event before, so its status is current.
  root.$on("conf_status_change", (_event, [{ UID }]) => {
    if (dialog?.id !== `UID-${UID}`) return;
    dialog = { ...dialog, media: runningMedia(root.$broadcast("getConfMediaStatus", [UID])) };
    draw();
  });
  root.$on("focusToEnterChat", (_event, [caret]) => conversation.focus(caret));
  root.registerRightsCheck("setRightsChatFrame", () => {
    void writing.loadHeight();
    draw();
  });

  addMessageActions(conversation, writing.quotes, outbox);
  addDialogActions(root, background);
  addAttachMenu(conversation.focus);
  addVoiceMessages(root, () => dialog);
  addGeoposition(root, () => dialog);
  recoverUnsentTexts(root, outbox);
  addComposerTools(conversation, { emojiList, drafts: outbox.drafts });
  addPluginComposerApi(conversation);
  const menu = messageMenu(conversation);
  listenToClicks(conversation, messages.output, menu);
  lockInput(conversation);
  keepTypingFocus(conversation);
  registerHotKeys(conversation, {
    ...writing,
    search: search.open,
    scrollDown: messages.scrollDown,
    turnPage: messages.turnPage,
    focusMessages: messageKeys(conversation, messages.output, menu, messages.requestOlder),
  });
}
