import { html, type TemplateResult } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { TextItems } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { notePress } from "../../ui/keyboard.ts";
import { showNews } from "../../ui/newsBox.ts";
import { ask, toast } from "../../ui/overlays.ts";
import { icon } from "../../ui/pieces.ts";
import { text, words } from "../../ui/texts.ts";
import { interfaceLock } from "./interfaceLock.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /**
     * Tells of a failure, one box at a time. The code is the server's error number, whose help page the box links to;
     * without one (-1, or "client" for what went wrong here) the box has no title. `closed` runs when the user has closed the box.
     */
    ErrorMsg(code: ErrorCode, text: string | undefined, params?: TextItems, closed?: () => void, button?: string): void;
    /** Closes the open box as if it had never been there, unless it has no error's code: then it is somebody's message. */
    hideAllErrors(): void;
    /** So many boxes wait that only one which decides something may join them. */
    areErrorsTooMany(): boolean;
    /** Tells of a failure in passing. */
    shortErrorMsg(text: string): void;
    /** Asks whether to leave the program, and calls back when the user wants to. */
    confirmExit(confirmed: () => void): void;
  }
}

type ErrorCode = number | string;

interface ErrorBox {
  code: ErrorCode;
  text: string;
  closed?: (() => void) | undefined;
  button?: string | undefined;
}

/** Nobody closes more boxes one after the other; a server in disorder sends thousands of errors. */
const mostWaiting = 5;

/** Every failure that the user has to know of, and the question before the program ends. */
export function errorBoxes(root: RootScope): void {
  const queue: ErrorBox[] = [];
  let open: { box: ErrorBox; closing: AbortController } | undefined;
  const hideLock = interfaceLock(root, () => open !== undefined);
  /** What the box says while the connection is being restored. */
  const restoringText = document.createElement("span");

  async function show(box: ErrorBox): Promise<void> {
    const closing = new AbortController();
    open = { box, closing };
    hideLock();
    const restoring = isConnectionLost(box);
    if (restoring) restoringText.textContent = box.text;
    // Whoever logs in waits for the answer.
    if (!root.loginFormHidden) notePress();
    const tell = root.loginFormHidden ? showNews : ask;
    await tell({
      title: Number(box.code) >= 0 ? helpLink(box.code) : undefined,
      message: restoring ? html`${restoringText}\n\n${unsafeHTML(ovConst.loadGif)}` : box.text,
      insist: restoring,
      confirm: box.button ?? words.close,
      signal: closing.signal,
    });
    if (closing.signal.aborted) return;
    open = undefined;
    setTimeout(showNext, 20);
    box.closed?.();
  }

  function showNext(): void {
    if (open) return;
    // A connection that is back needs no box that says it is being restored.
    while (queue[0] && isConnectionLost(queue[0]) && ovConst.LoggedIn && !root.restoreConnection) queue.shift();
    const next = queue.shift();
    if (next) void show(next);
  }

  root.$on("ErrorMsg", (_event, [code, template, params, closed, button]) => {
    // Servers know more errors than the client has texts for.
    const box = { code, text: ovService.myReplace(template || text("error.unexplained"), params), closed, button };
    if (!open) void show(box);
    else if (isConnectionLost(box) && isConnectionLost(open.box)) restoringText.textContent = box.text;
    else if (queue.length >= mostWaiting && !closed) console.warn(`An error too many to be shown: ${code} ${box.text}`);
    else if (Number(code) < 0 || queue.at(-1)?.code !== code) queue.push(box);
  });
  root.$on("areErrorsTooMany", () => queue.length >= mostWaiting);
  root.$on("hideAllErrors", () => {
    if (open?.box.code === -1) return;
    open?.closing.abort();
    open = undefined;
  });
  root.$on("shortErrorMsg", (_event, [text]) => toast(text, "error", ovConst.errMessageExpire));
  root.$on("confirmExit", async (_event, [confirmed]) => {
    root.exitConfirmWindow = true;
    const message = `${root.stored?.isRefused ? `${text("exit.unkept")} ` : ""}${ovService.Lang(603)}`;
    const question = { message, confirm: ovService.Lang(43), cancel: ovService.Lang(44) };
    const leave = await ask({ ...question, danger: true });
    root.exitConfirmWindow = false;
    if (leave) confirmed();
  });
}

function isConnectionLost({ code }: ErrorBox): boolean {
  return Number(code) === CMD.Errors.Disconnected;
}

/** The title: the error's number, and the way to the server's help page about it. */
function helpLink(code: ErrorCode): TemplateResult {
  const page = String(code).slice(-4).padStart(4, "0");
  const language = ovConst.Lang === "uk" ? "ua" : ovConst.Lang;
  const address = `${ovService.getLocalHostPath()}/serverhelp/${language}/index.html?orvaneclienterrors${page}.htm`;
  return html`<a class="errorLink" href=${address} target="_blank">
    ${ovService.Lang(11, [code])}&nbsp;${icon("external-link")}
  </a>`;
}
