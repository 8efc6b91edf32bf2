import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ToolName } from "../../service/views.ts";
import { canOpen, hideView, showView, windowButtons } from "../openView.ts";
import { frames, tools } from "../views.ts";

/** Settings of the right side, stored for each user. */
export interface RightSideOptions {
  pinTool: string;
  notShowRightSide: boolean;
}

/**
 * The tool on the right side. Each dialog selects its own one, unless the user has pinned a tool or closed the right
 * side. A narrow window shows the tool over the conversation, and only on request.
 */
export class RightSide {
  /** The tools that have a button. */
  offered: readonly ToolName[] = [];
  /** The windows with a button, below those of the tools. */
  windows: ReturnType<typeof windowButtons> = [];
  /** The visible tool. */
  shown: ToolName | undefined;
  pinned: ToolName | undefined;
  isNarrow = false;
  readonly #root: RootScope;
  readonly #keep: (options: Partial<RightSideOptions>) => void;
  /** The selected tool, even while none is visible. */
  #tool: ToolName | undefined = "CommonContacts";
  #isClosed = false;
  /** In a narrow window: whether the user has opened the tool since the dialog was opened. */
  #isRequested = false;
  /** A tool that is only offered while it has something to show. */
  #guest: ToolName | undefined;
  #isGuestSeen = false;

  constructor(root: RootScope, keep: (options: Partial<RightSideOptions>) => void) {
    this.#root = root;
    this.#keep = keep;
  }

  restore({ pinTool, notShowRightSide }: Partial<RightSideOptions>): void {
    this.#isClosed = notShowRightSide === true;
    if (pinTool && pinTool in tools) {
      this.pinned = pinTool as ToolName;
      this.#tool = this.pinned;
    }
  }

  /** Called when another frame or dialog is shown. Selects the tool beside it. */
  follow(wanted?: ToolName): void {
    this.#isRequested = false;
    this.#offer();
    const own: ToolName[] = ["PrivateInfo", "ConfUserList"];
    const choice = [this.pinned, wanted, ...own, this.#tool].find((tool) => tool && this.offered.includes(tool));
    this.#tool = choice ?? this.#tool;
    this.#show(true);
  }

  /** Called when the rights, the width of the window or the state of the dialog have changed. */
  refresh(isNarrow = this.isNarrow): void {
    if (isNarrow !== this.isNarrow) this.#isRequested = false;
    this.isNarrow = isNarrow;
    this.#offer();
    if (this.shown && !this.offered.includes(this.shown)) this.follow();
    else this.#show();
  }

  /** Shows the tool if it is offered here. Another tool that was pinned is unpinned. */
  open(tool: ToolName): void {
    this.#offer();
    if (!this.offered.includes(tool)) return;
    this.#isGuestSeen = false;
    if (this.pinned !== tool) this.pin(undefined);
    this.#tool = tool;
    this.#setClosed(false);
  }

  /** Opens or closes the right side with its last tool. */
  toggle(): void {
    if (this.#isGuestSeen) {
      this.#isGuestSeen = false;
      this.#show();
    } else {
      this.#setClosed(this.shown !== undefined);
    }
  }

  pin(tool: ToolName | undefined, silent = false): void {
    if (this.pinned === tool) return;
    this.pinned = tool;
    if (!silent) this.#keep({ pinTool: tool ?? "" });
  }

  /**
   * Offers a tool that has something to show, and opens it if `isSeen`. The user's own selection is kept, and returns
   * when this tool is hidden.
   */
  showGuest(guest: ToolName, isSeen: boolean): void {
    this.#guest = guest;
    this.#isGuestSeen ||= isSeen;
    this.refresh();
  }

  hideGuest(guest: ToolName): void {
    if (this.#guest !== guest) return;
    this.#guest = undefined;
    this.#isGuestSeen = false;
    this.refresh();
  }

  #setClosed(isClosed: boolean): void {
    this.#isRequested = !isClosed;
    // A tool that was shown over the conversation is only closed for now.
    if (!this.isNarrow || !isClosed) {
      this.#isClosed = isClosed;
      this.#keep({ notShowRightSide: isClosed });
    }
    this.#show();
  }

  #offer(): void {
    const root = this.#root;
    const hasTools = frames[root.visibleFrame()].tools === true;
    const names = hasTools ? (Object.keys(tools) as ToolName[]) : [];
    this.windows = hasTools ? windowButtons(root) : [];
    this.offered = names.filter(
      (name) =>
        canOpen(root, name) && (tools[name].fits?.(root) ?? true) && (!tools[name].isGuest || name === this.#guest),
    );
  }

  #show(isNewDialog = false): void {
    const isSeen = !this.#isClosed && (!this.isNarrow || this.#isRequested);
    const chosen = this.#isGuestSeen ? this.#guest : isSeen ? this.#tool : undefined;
    const next = chosen && this.offered.includes(chosen) ? chosen : undefined;
    const previous = this.shown;
    this.shown = next;
    if (previous && previous !== next) hideView(this.#root, previous);
    // Tools that belong to the dialog have to show the new one.
    if (next && (next !== previous || (isNewDialog && !tools[next].pinnable))) showView(this.#root, next);
  }
}
