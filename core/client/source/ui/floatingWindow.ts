import { words } from "./texts.ts";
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
  /** Esc or its button; whoever opened it closes it. */
  leave(): void;
}

/** A window beside the page, which goes on working meanwhile: it can be moved, and made larger and smaller. */
export class FloatingWindow {
  /** For its content, which is not drawn here. */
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

  /** What opens by itself leaves the focus to whoever is writing. */
  show(takesFocus: boolean): void {
    const { id, leave } = this.#options;
    this.#before = document.activeElement;
    const isWriting = this.#before?.matches("input, textarea, iframe") ?? false;
    this.#dialog.noAutofocus = isWriting && !takesFocus;
    this.setFooter();
    document.body.append(this.#dialog);
    this.#dialog.opened = true;
    const esc = { key: ovConst.keyCodes.esc, func: leave, lockPrev: true };
    ovService._hotkeys?.addPreset(id, [esc], document);
  }

  /** Buttons and texts below the content; none without a footer. */
  setFooter(footer?: Content): void {
    const close = toolButton({ icon: "times", label: words.close, run: this.#options.leave });
    render(
      html`<div slot="header-content">${close}</div>
        ${this.body} ${footer ? html`<div slot="footer">${footer}</div>` : nothing}`,
      this.#dialog,
    );
  }

  close(): void {
    ovService._hotkeys?.removePreset(this.#options.id);
    // At once: what is typed next is not meant for a window that is fading away.
    const inside = document.activeElement;
    if (this.#dialog.contains(inside)) {
      (this.#before as HTMLElement | null)?.focus();
      (inside as HTMLElement).blur();
    }
    void fadeOut(this.#dialog);
  }
}
