import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { FrameName } from "../../service/views.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { hideView, showView } from "../openView.ts";
import { frames as frameRows } from "../views.ts";
import { currentChat } from "./currentChat.ts";
import type { FrameRequest } from "./events.ts";
import type { RightSide } from "./rightSide.ts";

interface Opened {
  frame: FrameName;
  params?: unknown;
}

/** The middle of the window: one frame, and at most one on top of it. */
export function frames(root: RootScope, right: RightSide, drawNow: () => void): { reset(): void } {
  const draw = scheduleDraw(drawNow);
  const chat = currentChat(root);
  let current: Opened = { frame: "ChatFrame" };
  let overlay: Opened | undefined;

  root.visibleFrame = () => (overlay ?? current).frame;
  root.showWelcome = () => {
    if (!overlay) return void root.$broadcast("setChatViewAndTools", [{ frame: "Welcome" }]);
    // The welcome page opens by itself after a login. A page that the user has opened meanwhile stays on top.
    current = { frame: "Welcome" };
    chat.setPage("Welcome");
  };
  root.leavePage = () => {
    if (overlay) return void root.$broadcast("setChatViewAndTools", [{}]);
    root.$broadcast("selectDialog", [root.lastDialog(), true]);
    // The last dialog may have been closed meanwhile.
    if (root.visibleFrame() !== "ChatFrame") root.showWelcome();
  };
  root.$on("setChatViewAndTools", (_event, [request]) => {
    if (!request.frame) closeOverlay();
    else if (frameRows[request.frame].over) openOverlay(request);
    else switchFrame(request);
    draw();
    root.$broadcast("pluginClient.contextDirty");
  });

  // A login shows the conversation view to build it. If another frame is visible, it is hidden again.
  root.$on("showChatFrame", () => {
    queueMicrotask(() => root.visibleFrame() !== "ChatFrame" && hideView(root, "ChatFrame"));
  });

  function openOverlay({ frame, params }: FrameRequest): void {
    hideView(root, root.visibleFrame());
    overlay = { frame, params };
    showView(root, frame, params);
    right.refresh();
  }

  function closeOverlay(): void {
    if (!overlay) return;
    const { activeElement, body } = document;
    const hadFocus = activeElement === body || document.getElementById(overlay.frame)?.contains(activeElement);
    hideView(root, overlay.frame);
    overlay = undefined;
    right.refresh();
    showCurrent();
    if (hadFocus) root.$broadcast("focusToEnterChat");
  }

  function switchFrame({ frame, params, tool, fillArgs }: FrameRequest): void {
    const previous = root.visibleFrame();
    current = { frame, params };
    overlay = undefined;
    if (fillArgs) root.$broadcast("fillChatFrame", fillArgs);
    // The conversation view stays visible when only the dialog changes.
    if (frame !== previous) hideView(root, previous);
    if (frame === "ChatFrame") chat.setDialog(params);
    else chat.setPage(frame);
    right.follow(tool);
    showCurrent();
    if (frame === "ChatFrame") root.$broadcast("focusToEnterChat");
  }

  /**
   * Draws the columns before the frame. If a long dialog gets its final width later, that takes seconds, and it loses
   * its scroll position.
   */
  function showCurrent(): void {
    const { frame, params } = current;
    // Only the conversation has a button that brings a hidden left column back.
    if (frame !== "ChatFrame") root.$broadcast("showLeftSide");
    drawNow();
    showView(root, frame, params);
    if (frame === "ChatFrame" && params) root.$broadcast("selectDialog", [params as string]);
  }

  return {
    reset() {
      current = { frame: "ChatFrame" };
      overlay = undefined;
    },
  };
}
