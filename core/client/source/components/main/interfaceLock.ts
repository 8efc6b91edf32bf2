import type {} from "@vaadin/dialog";
import { html, nothing, render } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { fadeOut } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Covers the page while a request is in flight. Each call needs its `hidelockInterface`. */
    lockInterface(canCancel?: boolean, onCancel?: () => void): void;
    /** Releases one request, or all of them. */
    hidelockInterface(which?: "all"): void;
  }
}

/** Requests that are answered within this time show no window. */
const showDelayMs = 100;

/**
 * The window that covers the page while a request is in flight. It isn't shown while `isCovered` returns true. Returns
 * a function that hides it to make room for something more urgent.
 */
export function interfaceLock(root: RootScope, isCovered: () => boolean): () => void {
  let requests = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let cancelTimer: ReturnType<typeof setTimeout> | undefined;
  let lockWindow: HTMLElementTagNameMap["vaadin-dialog"] | undefined;

  function hide(): void {
    const closing = lockWindow;
    if (!closing) return;
    clearTimeout(cancelTimer);
    lockWindow = undefined;
    void fadeOut(closing);
  }

  function show(canCancel: boolean, onCancel?: () => void): void {
    timer = undefined;
    if (isCovered()) return;
    hide();
    const cancel = () => {
      hide();
      requests = 0;
      onCancel?.();
    };
    void import("../../ui/widgetKit.ts");
    lockWindow = document.createElement("vaadin-dialog");
    Object.assign(lockWindow, { headerTitle: text("loading"), noCloseOnEsc: true, noCloseOnOutsideClick: true });
    lockWindow.className = "ovWin ov-lock";
    lockWindow.width = "260px";
    const button = html`<div slot="footer">
      <vaadin-button @click=${cancel}>${text("cancel")}</vaadin-button>
    </div>`;
    const content = (hasButton: boolean) => html`${unsafeHTML(ovConst.loadGif)}${hasButton ? button : nothing}`;
    render(content(canCancel), lockWindow);
    // After the timeout, the user can always continue without the answer.
    cancelTimer = setTimeout(render, serverTimeoutMs, content(true), lockWindow);
    document.body.append(lockWindow);
    lockWindow.opened = true;
  }

  root.$on("lockInterface", (_event, [canCancel = false, onCancel]) => {
    const shown = lockWindow !== undefined && requests > 0;
    requests++;
    if (!shown) timer ??= setTimeout(show, showDelayMs, canCancel, onCancel);
  });
  root.$on("hidelockInterface", (_event, [which]) => {
    requests = which === "all" ? 0 : Math.max(requests - 1, 0);
    // The lock stays until a login has finished. Without a session, no other request can be pending.
    if (which !== "all" && ovConst.SessionID && (requests > 0 || !root.LoginIsFinished)) return;
    clearTimeout(timer);
    timer = undefined;
    hide();
  });
  return hide;
}
