import type { EventArgs } from "../../../modules/ovtools/other/ovComponents.ts";
import type { FrameName, ParametersOf, ToolName } from "../../service/views.ts";

/** Opens a frame in the middle of the window. */
export type FrameRequest = {
  [F in FrameName]: {
    frame: F;
    params?: ParametersOf<F>;
    /** The tool to stand beside it, where it offers that. */
    tool?: ToolName;
    /** What the conversation view is filled with before it shows the dialog. */
    fillArgs?: EventArgs<"fillChatFrame">;
  };
}[FrameName];

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Answered by the chat window. */
  interface PageEvents {
    showChatWrapper(): void;
    /** `destroy`: the next show builds the window anew. */
    hideChatWrapper(destroy?: boolean): void;
    /**
     * Shows a frame. Settings, profiles and the like open over the current one; without a frame the one on top closes, and
     * what was there before comes back with its tool.
     */
    setChatViewAndTools(request: FrameRequest | { frame?: undefined }): void;
    /** Shows a tool; without one the right side opens or closes. */
    toggleTool(tool?: ToolName, options?: { onlyIfRightOpen?: boolean; skipIfPinned?: boolean }): void;
    /** A pinned tool stays whatever dialog is opened. The window's own pin button does the same. */
    pinTool(tool: ToolName, silent?: boolean): void;
    unPinTool(): void;
    /** A tool that has something to tell by itself has its button until `hideTool`, and comes up if it is to be seen. */
    showGuestTool(tool: ToolName, isSeen: boolean): void;
    hideTool(tool: ToolName): void;
    /** The user has a new name. */
    changeMyName(name: string): void;
    hideLeftSide(): void;
    showLeftSide(): void;
    /** Opens the main menu in the left column, or gives the dialogs back; without a value it does the other one. */
    showHideMenu(open?: boolean): void;
    /** Opens and closes the field above the dialogs that searches for people. */
    showGlobalSearch(): void;
    closeGlobalSearch(): void;
  }

  interface RootMembers {
    /** The frame that is seen, which may lie on top of the current one. */
    visibleFrame(): FrameName;
    /** What stands in the middle when no dialog is open. */
    showWelcome(): void;
    /** Leaves the page that is seen for what was there before it: the frame below, or the last dialog. */
    leavePage(): void;
  }

  /** Answered by the conversation view, which takes them to its own code. */
  interface PageEvents {
    on_file_drop(data: DataTransfer, event: DragEvent): void;
  }

  /** Answered by the results of the search for people, while the keyboard stays in its field. */
  interface PageEvents {
    nextUser(): void;
    prevUser(): void;
    openCurrent(): void;
  }

  /** Answered by the plugins, which take it to their own code. */
  interface PageEvents {
    /** Another frame or dialog is in view. */
    "pluginClient.contextDirty"(): void;
  }
}
