import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawSoon } from "../../ui/drawSoon.ts";
import { currentChat } from "./currentChat.ts";
import type { FrameRequest } from "./events.ts";
import { drawWrapper, type WrapperState } from "./view.ts";
import { type FrameName, hideView, showView } from "./views.ts";

/** The window of a logged-in user: what is seen in its three columns. */
export function chatWrapperController(root: RootScope): void {
  const chat = currentChat(root);
  const state: WrapperState = { leftShown: true };
  let window: HTMLElement | undefined;
  let frame: FrameName = "ChatFrame";

  const draw = drawSoon(() => window && drawWrapper(window, state));

  root.visibleFrame = () => frame;
  root.showWelcome = () => void root.$broadcast("setChatViewAndTools", [{ frame: "Welcome" }]);

  root.$on("showChatWrapper", () => {
    if (!window) {
      window = document.createElement("div");
      window.id = "ChatWrapper";
      document.body.append(window);
      drawWrapper(window, state);
      showView(root, "Dialogs");
    }
    window.hidden = false;
  });
  root.$on("hideChatWrapper", (_event, [destroy]) => {
    if (!window) return;
    window.hidden = true;
    if (!destroy) return;
    window.remove();
    window = undefined;
  });
  root.$on("setChatViewAndTools", (_event, [request]) => {
    if (request.frame) switchFrame(request);
  });
  root.$on("hideLeftSide", () => {
    state.leftShown = false;
    draw();
  });
  root.$on("showLeftSide", () => {
    state.leftShown = true;
    draw();
  });

  function switchFrame({ frame: next, params, fillArgs }: FrameRequest): void {
    const previous = frame;
    frame = next;
    if (fillArgs) root.$broadcast("fillChatFrame", fillArgs);
    if (next !== previous) hideView(root, previous);
    showView(root, next, params);
    if (next === "ChatFrame" && params) root.$broadcast("selectDialog", [params as string]);
    chat.take(next, params);
  }
}
