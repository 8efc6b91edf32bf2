import { text } from "./texts.ts";
import "@vaadin/dialog";
import { html, nothing, render } from "lit";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";
import { type Content, toolButton } from "./elements.ts";
import { fadeOut } from "./pageWindow.ts";

interface FreeWindowOptions {
  id: string;
  title: string;
  width: number;
  height: number;
  /** Called for Esc and the close button. The owner then calls `close`. */
  leave(): void;
}

/** A modeless window: it can be moved and resized, and the page behind it stays usable. */
export class FloatingWindow {
  /** The owner draws the content here. */
  readonly body = document.createElement("div");
  readonly #dialog = document.createElement("vaadin-dialog");
  readonly #options: FreeWindowOptions;
  #before: Element | null = null;

  constructor(options: FreeWindowOptions) {
    this.#options = options;
    const { id, title, width, height } = options;
    document.getElementById(id)?.remove();
    Object.assign(this.#dialog, {
      ...{ id, className: "ov-window ov-free-window", headerTitle: title, width: `${width}px`, height: `${height}px` },
      ...{ modeless: true, draggable: true, resizable: true, keepInViewport: true },
      ...{ noCloseOnOutsideClick: true, noCloseOnEsc: true },
    });
    this.body.className = "ov-free-body";
  }

  /** With `takesFocus` false, a user who is writing keeps the focus. */
  show(takesFocus: boolean): void {
    const { id, leave } = this.#options;
    this.#before = document.activeElement;
    const isWriting = this.#before?.matches("input, textarea, iframe") ?? false;
    this.#dialog.noAutofocus = isWriting && !takesFocus;
    this.setFooter();
    document.body.append(this.#dialog);
    this.#dialog.opened = true;
    const esc = { key: ovConst.keyCodes.esc, func: leave, lockPrev: true };
    const hotkeys = ovService._hotkeys;
    hotkeys?.addPreset(id, [esc], document);
    // If several windows are open, Esc closes the one that was used last.
    this.#dialog.addEventListener("focusin", () => hotkeys?.removePreset(id) && hotkeys.addPreset(id, [esc], document));
  }

  /** Draws buttons and texts below the content. Without an argument there is no footer. */
  setFooter(footer?: Content): void {
    const close = toolButton({ icon: "times", label: text("close"), run: this.#options.leave });
    render(
      html`<div slot="header-content">${close}</div>
        ${this.body} ${footer ? html`<div slot="footer">${footer}</div>` : nothing}`,
      this.#dialog,
    );
  }

  close(): void {
    ovService._hotkeys?.removePreset(this.#options.id);
    // Returns the focus before the window has faded out: the next keystroke isn't meant for it.
    const inside = document.activeElement;
    if (this.#dialog.contains(inside)) {
      (this.#before as HTMLElement | null)?.focus();
      (inside as HTMLElement).blur();
    }
    void fadeOut(this.#dialog);
  }
}
