import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvEmojiList } from "../../../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { DialogType } from "../../service/dialogIds.ts";
import type { OvMessageRender } from "../../service/ovMessageRender/index.ts";
import { registerView } from "../../service/views.ts";
import { drawSoon } from "../../ui/drawSoon.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { listenToClicks } from "./chatClicks.ts";
import { openDialogMenu } from "./dialogMenu.ts";
import { Drafts } from "./drafts.ts";
import { frameScroll } from "./frameScroll.ts";
import { registerHotKeys } from "./hotKeys.ts";
import { inputHeight } from "./inputHeight.ts";
import { returnLostTexts } from "./lostTexts.ts";
import { messageKeys } from "./messageKeys.ts";
import { messageMenu } from "./messageMenu.ts";
import { type Conversation, currentDialog, type OpenDialog } from "./openDialog.ts";
import { quoting } from "./quoting.ts";
import { sender } from "./sendText.ts";
import { typing } from "./typing.ts";
import { drawPane, type PaneActions, type PaneState } from "./view.ts";
import "./events.ts";

/** The conversation in the middle of the window: one dialog, private or conference, at a time. */
export function chatFrameController(root: RootScope, renderer: OvMessageRender, emojiList: OvEmojiList): void {
  const output = document.createElement("div");
  output.id = "chatTextOutputChatFrame";
  const input = document.createElement("textarea");
  input.id = "enterChatTextChatFrame";
  const frames = renderer.framesList;
  frames.initView(output);

  let place: HTMLElement | undefined;
  let dialog: OpenDialog | undefined;
  let isLoadingHistory = false;
  let isLeftHidden = false;
  let unreadDialogs = 0;

  const draw = drawSoon(drawNow);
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
      return dialog !== undefined && place?.hidden === false;
    },
    focus(caret) {
      if (!conversation.isVisible) return;
      input.focus({ preventScroll: true });
      if (caret !== undefined) input.setSelectionRange(caret, caret);
    },
    draw,
  };
  const drafts = new Drafts(root);
  const quotes = quoting(conversation);
  const typists = typing(conversation);
  const { sendText, sent } = sender(conversation, emojiList);
  const checkLostTexts = returnLostTexts(conversation, { sent, drafts, quotes });
  const height = inputHeight(root, draw);
  const scroll = frameScroll(conversation, () => {
    if (!dialog) return;
    isLoadingHistory = true;
    root.$broadcast("getHistoryMsgRange", [dialog.number, dialog.isConference ? "UID" : "UIN"]);
    draw();
  });

  const actions: PaneActions = {
    toggleLeft() {
      isLeftHidden = !isLeftHidden;
      root.$broadcast(isLeftHidden ? "hideLeftSide" : "showLeftSide");
      draw();
    },
    toggleTool: () => void root.$broadcast("toggleTool"),
    openMenu({ currentTarget }) {
      if (dialog) openDialogMenu(root, dialog, currentTarget as Element, conversation.focus);
    },
    scrollDown() {
      scroll.toEnd(true);
      conversation.focus();
    },
    closeQuoted() {
      quotes.close();
      conversation.focus();
    },
    send,
    resizeInput: height.resize,
    keepInputHeight: height.keep,
  };

  function drawNow(): void {
    if (!place) return;
    input.placeholder = ovService.Lang(27);
    output.style.setProperty("--ov-no-messages", JSON.stringify(text("conversation.empty")));
    const isPrivate = dialog?.isConference === false;
    const state: PaneState = {
      dialog,
      presence: (isPrivate && root.$broadcast("getUserState", [dialog?.number ?? 0])) || 0,
      isFollowing: scroll.isFollowing,
      isLoadingHistory,
      typist: typists.typist,
      quoted: quotes.quoted,
      isLeftHidden,
      unreadDialogs,
      inputHeight: height.value,
    };
    drawPane(place, { output, input }, state, actions);
  }

  function send(): void {
    const { quoted } = quotes;
    if (!sendText(input.value, quoted && { [quoted.kind]: quoted.index })) return;
    quotes.close();
    conversation.focus();
    if (quoted?.kind === "edit") return;
    input.value = "";
    keepDraft();
    scroll.toEnd();
  }

  /** What stands in the place of a message is no draft. */
  function keepDraft(): void {
    if (dialog && quotes.quoted?.kind !== "edit") drafts.keep(dialog.id, input.value);
  }
  input.addEventListener("input", keepDraft);

  function leave(): void {
    if (!dialog) return;
    closeMenu();
    quotes.close();
    keepDraft();
    conversation.frame?.hide();
  }

  function open(next: OpenDialog | undefined): void {
    const isSame = next?.id === dialog?.id;
    if (!isSame) leave();
    dialog = next;
    draw();
    if (isSame || !next) return;
    isLoadingHistory = false;
    typists.restart();
    sent.startRecall();
    input.value = "";
    drafts.find(next.id, (draft) => {
      // The user may have gone on, or have begun to write.
      if (dialog?.id === next.id && !input.value) input.value = draft;
    });
    queueMicrotask(checkLostTexts);
  }

  function rename(type: DialogType, id: number, title = dialog?.title, topic = ""): void {
    if (!dialog || !title || `${type}-${id}` !== dialog.id) return;
    dialog = { ...dialog, title, topic };
    draw();
  }

  registerView(root, "ChatFrame", {
    show(element) {
      place = element;
      // At once: the frame needs its size, and the input gets the focus next.
      drawNow();
      if (!dialog) return;
      const frame = frames.get(dialog.id);
      frame.show();
      if (renderer.needsRegroup(dialog.id)) renderer.regroupFrame(dialog.id);
      scroll.start(frame);
    },
    hide: leave,
  });
  root.$on("fillChatFrame", (_event, [title, topic]) => open(currentDialog(root, title, topic)));
  root.$on("removeFrameChat", (_event, [type, id]) => {
    const closed = `${type}-${id}`;
    const isOpen = closed === dialog?.id;
    const isWriting = isOpen && input.value !== "";
    if (isOpen) open(undefined);
    frames.remove(closed);
    return isWriting;
  });
  root.$on("syncHistoryDone", (_event, [id]) => {
    if (id !== dialog?.id) return;
    isLoadingHistory = false;
    draw();
  });
  root.$on("focusToEnterChat", (_event, [caret]) => conversation.focus(caret));
  root.$on("on_mainWindowFocused", () => {
    // Whoever was writing elsewhere goes on there.
    if (document.activeElement === document.body) conversation.focus();
  });
  root.$on("setUniBadge", (_event, [count]) => {
    unreadDialogs = count;
    draw();
  });
  root.$on("addOrUpdateConfDialogs", (_event, [{ UID, ConfName, ConfTopic }]) =>
    rename("UID", UID, ConfName, ConfTopic),
  );
  root.$on("addOrUpdatePrivateDialog", (_event, [{ UIN, DisplayName }]) => rename("UIN", UIN, DisplayName));
  root.$on("updateDialogInfo", (_event, [uin, { DisplayName }]) => rename("UIN", uin, DisplayName));
  const cleared = (id: string, all: boolean) => {
    if (!all) return;
    // It is empty because its reader wanted it so.
    frames.get(id, true)?.element.setAttribute("data-cleared", "");
    if (id === dialog?.id) quotes.close();
  };
  root.$on("clearPrivateMessages", (_event, [uin, , all]) => cleared(`UIN-${uin}`, all));
  root.$on("clearConfMessages", (_event, [uid, , all]) => cleared(`UID-${uid}`, all));
  root.$on("changeStateForUser", draw);
  root.$on("allUsersOnlineStatusesChanged", draw);
  root.registerRightsCheck("setRightsChatFrame", () => {
    void height.load();
    draw();
  });

  const menu = messageMenu(conversation, quotes);
  listenToClicks(conversation, output, menu);
  registerHotKeys(conversation, {
    sent,
    quotes,
    send,
    scrollDown: actions.scrollDown,
    toMessages: messageKeys(conversation, output, menu),
    changed: keepDraft,
  });
}
