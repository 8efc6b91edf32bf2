import { html } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { TextItems } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { isSessionOver } from "../../service/userAttention.ts";
import { runAsResult } from "../../ui/keyboardFocus.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { interfaceLock } from "./interfaceLock.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * Shows an error. `code` is the server's error number and links to its help page. With -1, or "client" for errors
     * of the client itself, the box has no title. `closed` is called when the user has closed the box, or when its card
     * has expired.
     */
    ErrorMsg(code: ErrorCode, text: string | undefined, params?: TextItems, closed?: () => void, button?: string): void;
    /**
     * Closes the errors about the connection and the login, without calling `closed`. Those of an open session stay until
     * the user has read them, and so do messages with the code -1.
     */
    hideAllErrors(): void;
    /** Shows an error as a toast. */
    shortErrorMsg(text: string): void;
    /** Asks the user whether to quit the program, and calls `confirmed` if they agree. */
    confirmExit(confirmed: () => void): void;
  }
}

type ErrorCode = number | string;

/** Shows errors, and the confirmation before the program quits. */
export function errorBoxes(root: RootScope): void {
  /** The open errors that `hideAllErrors` closes. */
  const open = new Set<AbortController>();
  const isCovered = () => document.querySelector("body > :is(.ov-news, vaadin-confirm-dialog[opened])") !== null;
  const hideLock = interfaceLock(root, isCovered);
  /** Text of the "connection lost" box while it is open. */
  let restoring: HTMLElement | undefined;

  root.$on("ErrorMsg", async (_event, [code, template, params, closed, button]) => {
    // The server may report an error that the client has no text for.
    const message = ovService.myReplace(template || text("error.unexplained"), params);
    const isConnectionLost = Number(code) === CMD.Errors.Disconnected;
    if (isConnectionLost && restoring) {
      restoring.textContent = message;
      return;
    }
    const closing = new AbortController();
    if (code !== -1 && !ovConst.LoggedIn) open.add(closing);
    hideLock();
    if (isConnectionLost) {
      restoring = document.createElement("span");
      restoring.textContent = message;
    }
    await askConfirmation({
      ...(Number(code) >= 0 && { title: text("error.title", code), help: helpPage(code) }),
      message: isConnectionLost ? html`${restoring}\n\n${unsafeHTML(ovConst.loadGif)}` : message,
      insist: isConnectionLost || isSessionOver(),
      confirm: button ?? text("close"),
      signal: closing.signal,
    });
    open.delete(closing);
    if (!closing.signal.aborted) closed?.();
  });
  root.$on("hideAllErrors", () => {
    restoring = undefined;
    for (const closing of open) closing.abort();
  });
  root.$on("shortErrorMsg", (_event, [text]) => toast(text, "error", ovConst.errMessageExpire));
  root.$on("confirmExit", async (_event, [confirmed]) => {
    root.exitConfirmWindow = true;
    const message = `${root.userStorage?.hasWriteFailed ? `${text("exit.unkept")} ` : ""}${text("exit.ask")}`;
    const question = { message, confirm: text("yes"), cancel: text("no") };
    const leave = await runAsResult(() => askConfirmation({ ...question, danger: true }));
    root.exitConfirmWindow = false;
    if (leave) confirmed();
  });
}

/** Returns the address of the server's help about an error. */
function helpPage(code: ErrorCode): string {
  const page = String(code).slice(-4).padStart(4, "0");
  const language = ovConst.Lang === "uk" ? "ua" : ovConst.Lang;
  return `${ovService.getLocalHostPath()}/serverhelp/${language}/index.html?orvaneclienterrors${page}.htm`;
}
