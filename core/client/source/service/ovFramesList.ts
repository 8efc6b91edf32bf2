/**
 * The scrolling frames of a view, one for each dialog. A frame keeps what was drawn in it, and the place up to which it
 * was read, while another one is shown.
 */

/** Milliseconds that the marks of new messages stay in view. */
const badgeTime = 3000;

export class MessageFrame {
  /** The element that scrolls. */
  readonly element = document.createElement("div");
  /** Its first child, which holds the messages. */
  readonly container = document.createElement("div");
  /** The two parts of the frame's id: "UIN" and "12". */
  readonly chatType: string;
  readonly chatID: number;

  /** A scroll that waits until the frame is shown; the view that owns the frame sets it. */
  scrollOnShow: (() => void) | undefined;
  /** Runs while an older page of history is asked for; the renderer clears it when the page is drawn. */
  uploadHistoryTimer: ReturnType<typeof setTimeout> | null = null;

  /** Pixels between what was visible last and the end. */
  #distance: number | undefined;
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

  /** Whether it is in view; a new frame is neither shown nor hidden. */
  get isShown(): boolean {
    return this.#isShown === true;
  }

  /** Only so many of its messages and notices are laid out: the reader is far above the others. */
  fold(count = Number.POSITIVE_INFINITY): void {
    // Each tells for itself: a rule for all that follow one costs the square of their number.
    for (const [place, item] of [...this.container.children].entries())
      item.toggleAttribute("data-fold", place >= count);
  }

  get isFolded(): boolean {
    return this.container.lastElementChild?.hasAttribute("data-fold") === true;
  }

  /** Its end is in view, or was when it was hidden. */
  get isAtEnd(): boolean {
    if (this.isFolded) return false;
    const { scrollHeight, scrollTop, clientHeight } = this.element;
    const distance = this.#isShown ? scrollHeight - scrollTop - clientHeight : (this.#distance ?? 0);
    return distance <= clientHeight;
  }

  /** Shows it where it was left, seen from the end. */
  show(): void {
    const { element } = this;
    if (!this.#isShown) {
      this.#isShown = true;
      element.removeAttribute("data-away");
      element.scrollTop =
        this.#distance === undefined ? 0 : element.scrollHeight - element.clientHeight - this.#distance;
    }
    this.fadeBadges();
    this.scrollOnShow?.();
  }

  /** The marks of new messages have been seen, and go after a while. */
  fadeBadges(): void {
    setTimeout(() => {
      for (const badge of this.element.querySelectorAll(`.msgBadge-${this.chatID}`)) badge.remove();
    }, badgeTime);
  }

  hide(): void {
    if (this.#isShown === false) return;
    const { element } = this;
    // To measure it has the whole window laid out, and a new frame is at its end anyway.
    this.#distance = this.#isShown ? element.scrollHeight - element.scrollTop - element.clientHeight : 0;
    // The style sheet keeps it laid out, so that a long dialog is there at once when it is opened again.
    element.setAttribute("data-away", this.#isShown ? "" : "new");
    this.#isShown = false;
  }

  clear(): void {
    this.container.replaceChildren();
  }
}

export class OvFramesList {
  /** The wheel was turned over a frame, or the mouse button released, so it may have been scrolled. */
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

  /** Where the frames are seen, one above the other. Until then they are filled out of sight. */
  initView(parent: HTMLElement): void {
    this.#parent = parent;
    parent.classList.add("ov-frames");
    parent.append(...[...this.#frames.values()].map(({ element }) => element));
  }

  /** The frame of a dialog such as "UIN-12", which is made unless it is only looked for. */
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
