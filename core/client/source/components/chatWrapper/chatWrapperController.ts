import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toolbarActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { requestDelayedCommands } from "./delayedCommands.ts";
import { frames } from "./frames.ts";
import { explainIgnoredKeys, guardClipboard, guardDrops } from "./guards.ts";
import { LeftColumn } from "./leftColumn.ts";
import { RightSide } from "./rightSide.ts";
import { drawWrapper, type WrapperActions, type WrapperState } from "./view.ts";
import { createOptionsStore } from "./wrapperOptions.ts";

const { RS } = CMD;
const limits = { left: [200, 380], right: [210, 420] } as const;
const toolbarWidth = 46;
/** In pixels. Width that the conversation must have to spare before the right side is docked beside it again. */
const spareWidth = 40;
const saveDelayMs = 200;

/** The window of a logged-in user, with its three columns. */
export function chatWrapperController(root: RootScope): void {
  const options = createOptionsStore(root);
  const right = new RightSide(root, options.keep);
  const left = new LeftColumn(root, () => showLeft());
  const state: WrapperState = { leftShown: true, leftWidth: 264, rightWidth: 280, left, right };
  let wrapper: HTMLElement | undefined;
  let mayHaveDialogs = true;
  let isLeftHidden = false;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;

  const usedLeftWidth = () => (state.leftShown ? state.leftWidth : 0);
  const drawNow = () => void (wrapper && drawWrapper(wrapper, state, actions));
  const draw = scheduleDraw(drawNow);
  const { reset } = frames(root, right, drawNow);

  const actions: WrapperActions = {
    resize(side, width) {
      const [min, max] = limits[side];
      const other = side === "right" ? usedLeftWidth() : right.isNarrow ? 0 : state.rightWidth;
      const room = root.wndSize.width - toolbarWidth - other - ovConst.minChatFrameWidth - 1;
      state[`${side}Width`] = Math.round(Math.max(Math.min(width, max, room), min));
      options.keep({ [`${side}Width`]: state[`${side}Width`] });
      draw();
    },
    openWindow: (name) => void root.$broadcast(`show${name}`),
    press(tool) {
      if (right.shown === tool) right.toggle();
      else right.open(tool);
      draw();
    },
    pin(tool) {
      right.pin(right.pinned === tool ? undefined : tool);
      draw();
    },
    close() {
      right.toggle();
      draw();
      // The button that had the focus disappears with the panel.
      root.$broadcast("focusToEnterChat");
    },
  };

  /** Shows the right side over the conversation if there is too little room beside it. */
  function fit(): void {
    const taken = usedLeftWidth() + state.rightWidth + toolbarWidth;
    const needed = ovConst.minChatFrameWidth + (right.isNarrow ? spareWidth : 0);
    right.refresh(root.wndSize.width - taken <= needed);
    draw();
  }

  function showLeft(): void {
    state.leftShown = (mayHaveDialogs || left.isOpenedByUser) && !isLeftHidden;
    fit();
  }

  root.visibleTool = () => right.shown;
  root.$on("showChatWrapper", () => {
    if (wrapper) {
      wrapper.hidden = false;
      if (root.GetChatTypeID() === "UIN--1") root.showWelcome();
      return;
    }
    wrapper = document.createElement("div");
    wrapper.id = "ChatWrapper";
    document.body.append(wrapper);
    // Drawn synchronously: the views that are shown next need their containers.
    drawWrapper(wrapper, state, actions);
    reset();
    left.start();
  });
  root.$on("hideChatWrapper", (_event, [destroy]) => {
    if (!wrapper) return;
    console.warn("ChatWrapper hidden!");
    wrapper.hidden = true;
    if (!destroy) return;
    wrapper.remove();
    wrapper = undefined;
  });

  root.$on("toggleTool", (_event, [tool, { onlyIfRightOpen = false, skipIfPinned = false } = {}]) => {
    if ((onlyIfRightOpen && !right.shown) || (skipIfPinned && right.pinned)) return;
    if (tool) right.open(tool);
    else right.toggle();
    draw();
  });
  root.$on("pinTool", (_event, [tool, silent]) => {
    right.pin(tool, silent);
    draw();
  });
  root.$on("unPinTool", () => {
    right.pin(undefined);
    draw();
  });
  root.$on("showGuestTool", (_event, [tool, isSeen]) => {
    right.showGuest(tool, isSeen);
    draw();
  });
  root.$on("hideTool", (_event, [tool]) => {
    right.hideGuest(tool);
    draw();
  });
  // The model of the conferences has handled this event before, so its status is current.
  root.$on("conf_status_change", fit);
  root.$on("hideLeftSide", () => {
    isLeftHidden = true;
    showLeft();
  });
  root.$on("showLeftSide", () => {
    isLeftHidden = false;
    showLeft();
  });
  root.$on("changeMyName", (_event, [name]) => {
    Object.assign(ovConst.UserInfo, { Nick: name, DisplayName: name });
    root.$broadcast("setClientTitle");
  });
  toolbarActions.addEventListener("change", draw);
  // The title contains the user's presence, so both change together.
  root.$on("setClientTitle", draw);

  root.$broadcast("windowResize", [
    () => {
      if (!wrapper) return;
      fit();
      clearTimeout(saveTimer);
      saveTimer = setTimeout(() => void root.Storage.saveWndSize(), saveDelayMs);
    },
  ]);
  root.registerRightsCheck("setRightsChatWrapper", async () => {
    mayHaveDialogs = ovService.checkRights(RS.QCommonAllowDialogs);
    tellHost(CMD.ce_content_protection, ovService.checkRights(RS.QSecurityAllowInterfaceScreenShots));
    showLeft();
    void requestDelayedCommands(root);
    const stored = await options.load();
    right.restore(stored);
    if (stored.leftWidth) state.leftWidth = stored.leftWidth;
    if (stored.rightWidth) state.rightWidth = stored.rightWidth;
    fit();
  });
  guardClipboard();
  explainIgnoredKeys();
  guardDrops(root);
}
