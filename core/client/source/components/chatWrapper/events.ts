import type { EventArgs } from "../../../modules/ovtools/other/ovComponents.ts";
import type { FrameName, ParametersOf, ToolName } from "../../service/views.ts";

/** A request to show a frame in the middle of the window. */
export type FrameRequest = {
  [F in FrameName]: {
    frame: F;
    params?: ParametersOf<F>;
    /** The tool to show beside the frame, if it offers that one. */
    tool?: ToolName;
    /** Parameters for the conversation view, which gets them before it shows the dialog. */
    fillArgs?: EventArgs<"fillChatFrame">;
  };
}[FrameName];

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** Handled by the chat window. */
  interface PageEvents {
    showChatWrapper(): void;
    /** `destroy`: the window is built again the next time that it is shown. */
    hideChatWrapper(destroy?: boolean): void;
    /**
     * Shows a frame. Settings, profiles and other pages open over the current one. Without a frame, the top one closes,
     * and the one below returns with its tool.
     */
    setChatViewAndTools(request: FrameRequest | { frame?: undefined }): void;
    /** Shows a tool. Without one, opens or closes the right side. */
    toggleTool(tool?: ToolName, options?: { onlyIfRightOpen?: boolean; skipIfPinned?: boolean }): void;
    /** Keeps a tool open when the dialog changes, as the pin button of the window does. */
    pinTool(tool: ToolName, silent?: boolean): void;
    unPinTool(): void;
    /**
     * Adds the button of a tool that has something to show, until `hideTool`. With `isSeen`, the tool opens as well.
     */
    showGuestTool(tool: ToolName, isSeen: boolean): void;
    hideTool(tool: ToolName): void;
    /** The user's name has changed. */
    changeMyName(name: string): void;
    hideLeftSide(): void;
    showLeftSide(): void;
    /** Opens the main menu in the left column, or returns to the dialogs. Without a value it toggles between them. */
    showHideMenu(open?: boolean): void;
    /**
     * Opens the search field for people above the dialogs. The next key replaces its text, unless the user goes on with
     * the same search.
     */
    showGlobalSearch(isSameSearch?: boolean): void;
    closeGlobalSearch(): void;
  }

  interface RootMembers {
    /** The visible frame, which may be on top of the current one. */
    visibleFrame(): FrameName;
    /** The tool on the right side, if one is visible. */
    visibleTool(): ToolName | undefined;
    /** Shows the page for when no dialog is open. */
    showWelcome(): void;
    /** Closes the visible page. Returns to the frame below it, or to the last dialog. */
    leavePage(): void;
  }

  /** Handled by the conversation view. */
  interface PageEvents {
    on_file_drop(data: DataTransfer, event: DragEvent): void;
  }

  /** Handled by the search results for people, while the focus stays in the search field. */
  interface PageEvents {
    nextUser(): void;
    prevUser(): void;
    openCurrent(): void;
  }

  /** Handled by the plugins. */
  interface PageEvents {
    /** Another frame or dialog is visible. */
    "pluginClient.contextDirty"(): void;
  }
}
