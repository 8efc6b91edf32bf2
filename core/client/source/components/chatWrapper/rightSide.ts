import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { FrameName, ToolName } from "../../service/views.ts";
import { canOpen, hideView, showView, windowButtons } from "../openView.ts";
import { frames, tools } from "../views.ts";

/** What is kept of the right side for each user. */
export interface RightSideOptions {
  pinTool: string;
  notShowRightSide: boolean;
}

/**
 * The tool on the right. It is chosen anew with every dialog, unless the user has pinned one or has closed the right
 * side; a window that is too narrow shows it over the conversation, and only when it is asked for.
 */
export class RightSide {
  /** The tools that have a button. */
  offered: readonly ToolName[] = [];
  /** Below them stand the buttons of some windows. */
  windows: ReturnType<typeof windowButtons> = [];
  /** The tool that is seen. */
  shown: ToolName | undefined;
  pinned: ToolName | undefined;
  isNarrow = false;
  readonly #root: RootScope;
  readonly #keep: (options: Partial<RightSideOptions>) => void;
  /** The tool in use; remembered while nothing is shown. */
  #tool: ToolName | undefined = "CommonContacts";
  #isClosed = false;
  /** In a narrow window: the user has asked for the tool since the dialog was opened. */
  #isAskedFor = false;
  /** A tool that has something to tell just now. */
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

  /** Another frame or dialog has come into view, and wants a tool beside it. */
  follow(frame: FrameName, wanted?: ToolName): void {
    this.#isAskedFor = false;
    this.#offer(frame);
    const own: ToolName[] = ["PrivateInfo", "ConfUserList"];
    const choice = [this.pinned, wanted, ...own, this.#tool].find((tool) => tool && this.offered.includes(tool));
    this.#tool = choice ?? this.#tool;
    this.#show(true);
  }

  /** Rights, the width of the window or what goes on in the dialog have changed. */
  refresh(frame: FrameName, isNarrow = this.isNarrow): void {
    if (isNarrow !== this.isNarrow) this.#isAskedFor = false;
    this.isNarrow = isNarrow;
    this.#offer(frame);
    if (this.shown && !this.offered.includes(this.shown)) this.follow(frame);
    else this.#show();
  }

  /** Shows the tool, if there is one here; a pinned one gives way. */
  open(tool: ToolName, frame: FrameName): void {
    this.#offer(frame);
    if (!this.offered.includes(tool)) return;
    this.#isGuestSeen = false;
    if (this.pinned !== tool) this.pin(undefined);
    this.#tool = tool;
    this.#setClosed(false);
  }

  /** Opens or closes the right side with the tool that it had. */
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
   * Shows a tool that comes by itself, or only its button. What the user has chosen stays as it is, and is seen again when
   * the guest goes.
   */
  welcome(guest: ToolName, frame: FrameName, isSeen: boolean): void {
    this.#guest = guest;
    this.#isGuestSeen ||= isSeen;
    this.refresh(frame);
  }

  dismiss(guest: ToolName, frame: FrameName): void {
    if (this.#guest !== guest) return;
    this.#guest = undefined;
    this.#isGuestSeen = false;
    this.refresh(frame);
  }

  #setClosed(isClosed: boolean): void {
    this.#isAskedFor = !isClosed;
    // What lay over the conversation was put away, not given up.
    if (!this.isNarrow || !isClosed) {
      this.#isClosed = isClosed;
      this.#keep({ notShowRightSide: isClosed });
    }
    this.#show();
  }

  #offer(frame: FrameName): void {
    const root = this.#root;
    const hasTools = frames[frame].tools === true;
    const names = hasTools ? (Object.keys(tools) as ToolName[]) : [];
    this.windows = hasTools ? windowButtons(root) : [];
    this.offered = names.filter(
      (name) =>
        canOpen(root, name) && (tools[name].fits?.(root) ?? true) && (!tools[name].isGuest || name === this.#guest),
    );
  }

  #show(isNewDialog = false): void {
    const isSeen = !this.#isClosed && (!this.isNarrow || this.#isAskedFor);
    const chosen = this.#isGuestSeen ? this.#guest : isSeen ? this.#tool : undefined;
    const next = chosen && this.offered.includes(chosen) ? chosen : undefined;
    const previous = this.shown;
    this.shown = next;
    if (previous && previous !== next) hideView(this.#root, previous);
    // Tools that belong to the dialog show the new one.
    if (next && (next !== previous || (isNewDialog && !tools[next].pinnable))) showView(this.#root, next);
  }
}
