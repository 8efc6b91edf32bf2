/**
 * The scrolling frames of the conversation view, one for each dialog. A hidden frame keeps its messages and its scroll
 * position.
 */

/** How long the marks of new messages stay visible. */
const badgeMs = 3000;

export class MessageFrame {
  /** The element that scrolls. */
  readonly element = document.createElement("div");
  /** The first child of `element`, which holds the messages. */
  readonly container = document.createElement("div");
  /** The two parts of the frame's ID: "UIN" and "12". */
  readonly chatType: string;
  readonly chatID: number;

  /** A scroll to run when the frame is shown. Set by the view that owns the frame. */
  scrollOnShow: (() => void) | undefined;
  /** Timeout of a request for older messages. While it is set, no more are requested. The renderer clears it. */
  uploadHistoryTimer: ReturnType<typeof setTimeout> | null = null;
  /**
   * The first visible line and its position, while the end is out of view. `share` is the part of the message's height
   * above the line, from 0 to 1. Set by the view that owns the frame.
   */
  anchor: { message: Element; share: number; top: number } | undefined;

  /** The last scroll position, as the distance in pixels from the end. */
  #distanceToEnd: number | undefined;
  #isShown: boolean | undefined;

  constructor(id: string) {
    const [chatType = "", chatID = ""] = id.split("-");
    this.chatType = chatType;
    this.chatID = Number(chatID);
    this.element.id = id;
    this.element.className = "ov-frame";
    this.container.className = "_innerContainer";
    this.element.append(this.container);
  }

  get id(): string {
    return this.element.id;
  }

  /** False for a new frame that was neither shown nor hidden yet. */
  get isShown(): boolean {
    return this.#isShown === true;
  }

  /** Lays out only the first `count` items, while the user has scrolled far up. Without a number, lays out all. */
  layOut(count = Number.POSITIVE_INFINITY): void {
    // An attribute on each item: a CSS rule for all following siblings would take quadratic time.
    for (const [index, item] of [...this.container.children].entries())
      item.toggleAttribute("data-fold", index >= count);
  }

  get isFolded(): boolean {
    return this.container.lastElementChild?.hasAttribute("data-fold") === true;
  }

  /** Whether the end is in view, or was when the frame was hidden. */
  get isAtEnd(): boolean {
    if (this.isFolded) return false;
    const { scrollHeight, scrollTop, clientHeight } = this.element;
    const distance = this.#isShown ? scrollHeight - scrollTop - clientHeight : (this.#distanceToEnd ?? 0);
    return distance <= clientHeight;
  }

  /** Moves the first visible line back to its position, after lines were rewrapped. */
  restoreAnchor(): void {
    if (!this.anchor?.message.isConnected) return;
    const { top, height } = this.anchor.message.getBoundingClientRect();
    this.element.scrollTop += top + this.anchor.share * height - this.anchor.top;
  }

  /** Shows the frame as it was left. */
  show(): void {
    const { element } = this;
    if (!this.#isShown) {
      this.#isShown = true;
      element.removeAttribute("data-away");
      element.scrollTop =
        this.#distanceToEnd === undefined ? 0 : element.scrollHeight - element.clientHeight - this.#distanceToEnd;
      // The width may have changed meanwhile.
      this.restoreAnchor();
    }
    this.fadeBadges();
    this.scrollOnShow?.();
  }

  /** Removes the marks of new messages after a while. */
  fadeBadges(): void {
    setTimeout(() => {
      for (const badge of this.element.querySelectorAll(`.msgBadge-${this.chatID}`)) badge.remove();
    }, badgeMs);
  }

  hide(): void {
    if (this.#isShown === false) return;
    const { element } = this;
    // Measuring forces a layout, so a new frame is skipped: it is at its end anyway.
    this.#distanceToEnd = this.#isShown ? element.scrollHeight - element.scrollTop - element.clientHeight : 0;
    // The style sheet keeps hidden frames laid out, so that a long dialog opens instantly.
    element.setAttribute("data-away", this.#isShown ? "" : "new");
    this.#isShown = false;
  }

  clear(): void {
    this.container.replaceChildren();
  }
}

export class OvFramesList {
  /** The user may have scrolled: called for the wheel, and when the mouse button is released. */
  onScroll: ((frame: MessageFrame, event: Event) => void) | undefined;
  onResize: ((frame: MessageFrame) => void) | undefined;

  readonly #frames = new Map<string, MessageFrame>();
  readonly #sizes = new ResizeObserver((entries) => {
    for (const { target } of entries) {
      const frame = this.#frames.get(target.id);
      if (frame) this.onResize?.(frame);
    }
  });
  #parent: HTMLElement | undefined;

  /** Sets the element that contains the frames. Before that, they are filled outside the document. */
  initView(parent: HTMLElement): void {
    this.#parent = parent;
    parent.classList.add("ov-frames");
    parent.append(...[...this.#frames.values()].map(({ element }) => element));
  }

  /** Returns the frame of a dialog such as "UIN-12", and creates it unless `noCreate` is set. */
  get(id: string): MessageFrame;
  get(id: string, noCreate: true): MessageFrame | undefined;
  get(id: string, noCreate = false): MessageFrame | undefined {
    return this.#frames.get(id) ?? (noCreate ? undefined : this.create(id));
  }

  all(): MessageFrame[] {
    return [...this.#frames.values()];
  }

  create(id: string): MessageFrame {
    const frame = new MessageFrame(id);
    const { element } = frame;
    element.addEventListener("wheel", (event) => this.onScroll?.(frame, event), { passive: true });
    element.addEventListener("mouseup", (event) => event.button === 0 && this.onScroll?.(frame, event));
    this.#frames.set(frame.id, frame);
    this.#parent?.append(element);
    this.#sizes.observe(element);
    return frame;
  }

  remove(id: string): void {
    const frame = this.#frames.get(id);
    if (!frame) return;
    this.#sizes.unobserve(frame.element);
    this.#frames.delete(id);
    frame.element.remove();
  }
}
