import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { OvMessageRender } from "../../service/ovMessageRender/index.ts";
import { drawSoon } from "../../ui/drawSoon.ts";
import { registerView } from "../chatWrapper/views.ts";
import { frameScroll } from "./frameScroll.ts";
import { type Conversation, currentDialog } from "./openDialog.ts";
import { sender } from "./sendText.ts";
import { drawPane, type PaneActions, type PaneState } from "./view.ts";
import "./events.ts";

/** The conversation in the middle of the window: one dialog, private or conference, at a time. */
export function chatFrameController(root: RootScope, renderer: OvMessageRender): void {
  const output = document.createElement("div");
  output.id = "chatTextOutputChatFrame";
  const input = document.createElement("textarea");
  input.id = "enterChatTextChatFrame";
  const frames = renderer.framesList;
  frames.initView(output);

  const state: PaneState = {
    dialog: undefined,
    presence: ovConst.states.offline,
    isFollowing: true,
    isLoadingHistory: false,
    typist: "",
    quoted: undefined,
    isLeftHidden: false,
    unreadDialogs: 0,
    inputHeight: 0,
  };
  let place: HTMLElement | undefined;

  const conversation: Conversation = {
    root,
    renderer,
    input,
    get dialog() {
      return state.dialog;
    },
    get isVisible() {
      return place?.hidden === false;
    },
    focus(caret) {
      if (!state.dialog || !conversation.isVisible) return;
      input.focus({ preventScroll: true });
      if (caret !== undefined) input.setSelectionRange(caret, caret);
    },
    draw: drawSoon(() => draw()),
  };
  const scroll = frameScroll(conversation, () => {
    const { dialog } = state;
    if (!dialog) return;
    state.isLoadingHistory = true;
    conversation.draw();
    root.$broadcast("getHistoryMsgRange", [dialog.number, dialog.isConference ? "UID" : "UIN"]);
  });
  const { sendText } = sender(conversation);

  const actions: PaneActions = {
    toggleLeft() {
      state.isLeftHidden = !state.isLeftHidden;
      root.$broadcast(state.isLeftHidden ? "hideLeftSide" : "showLeftSide");
      conversation.draw();
    },
    toggleTool: () => void root.$broadcast("toggleTool"),
    openMenu() {},
    scrollDown: () => scroll.toEnd(true),
    closeQuoted() {},
    send,
    resizeInput() {},
    keepInputHeight() {},
  };

  function draw(): void {
    if (!place) return;
    input.placeholder = ovService.Lang(27);
    state.isFollowing = scroll.isFollowing;
    drawPane(place, { output, input }, state, actions);
  }

  function send(): void {
    if (!sendText(input.value)) return;
    input.value = "";
    scroll.toEnd();
    conversation.focus();
  }

  input.addEventListener("keydown", (event) => {
    if (event.key === "Enter" && !event.shiftKey && !event.isComposing) {
      event.preventDefault();
      send();
    }
  });

  function leave(): void {
    if (state.dialog) frames.hide(state.dialog.id);
  }

  registerView(root, "ChatFrame", {
    show(element) {
      place = element;
      // At once: the frame needs its size, and the input gets the focus next.
      draw();
      const { dialog } = state;
      if (!dialog) return;
      const frame = frames.get(dialog.id);
      frame.show();
      scroll.start(frame);
    },
    hide: leave,
  });
  root.$on("fillChatFrame", (_event, [title, topic]) => {
    const dialog = currentDialog(root, title, topic);
    if (dialog?.id !== state.dialog?.id) leave();
    state.dialog = dialog;
    state.isLoadingHistory = false;
    conversation.draw();
  });
  root.$on("removeFrameChat", (_event, [type, id]) => frames.remove(`${type}-${id}`));
  root.$on("syncHistoryDone", (_event, [id]) => {
    if (id !== state.dialog?.id) return;
    state.isLoadingHistory = false;
    conversation.draw();
  });
  root.$on("focusToEnterChat", (_event, [caret]) => conversation.focus(caret));
  root.$on("setUniBadge", (_event, [count]) => {
    state.unreadDialogs = count;
    conversation.draw();
  });
}
