import { html, nothing, type TemplateResult } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawPlainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toCrlf } from "../../service/outbox/outgoingBody.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedText } from "../../service/persistedText.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import type { View } from "../../service/views.ts";
import { notificationDurationMs } from "../../ui/cards.ts";
import { dateTimeField, ensureFuture } from "../../ui/dateTimeField.ts";
import { emptyState, icon, loadingState, toolButton } from "../../ui/elements.ts";
import { checkbox } from "../../ui/fields.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { toast } from "../../ui/overlays.ts";
import { personPicture } from "../../ui/person.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

type Notice = ServerMessages[typeof CMD.sc_bbs_body][number];

const { QBBSPost } = CMD.RS;
/** Notices drawn at first, and added when the user scrolls within `loadMarginPx` of the end. */
const pageSize = 50;
const loadMarginPx = 600;
/** If the notice isn't on the board this long after the server has read it, publishing has failed. */
const publishTimeoutMs = 10_000;
/**
 * Returns the text of a notice. Old clients and some servers write two extra characters at each line end, which are
 * removed.
 */
const textOf = (text: string): string => toCrlf(text.replaceAll("\u041e\u00ac", ""));

/** A notice that was sent to the server and isn't on the board yet. */
interface Publishing {
  session: string;
  /** Loads the board once more after the timeout. Runs if the board lacked the notice at first. */
  retryTimer?: ReturnType<typeof setTimeout>;
}

/** The notice board, which everyone can read. Notices disappear when they expire. */
export function createView(root: RootScope): View<"BBS"> {
  const draft = new PersistedText(root, "BBS");
  let page: HTMLElement | undefined;
  let notices: Notice[] | undefined;
  let drawnCount = pageSize;
  let isWriting = false;
  let isSticky = false;
  let expires: Date | undefined;
  /**
   * Text of the notice that is being published. It is persisted and stays in the field until the board has it, even
   * after a restart.
   */
  const sent = new PersistedText(root, "BBSSent");
  /** While this is set, pressing Enter again doesn't publish the notice twice. */
  let publishing: Publishing | undefined;

  const mayPost = () => ovService.checkRights(QBBSPost);
  const draw = scheduleDraw(drawNow);

  /** Loads the notices. Publishing fails if `overdue` is the pending notice and the board still lacks it. */
  function load(overdue?: Publishing): void {
    root.SendCMDToServer([
      CMD.cs_get_bbs,
      ovConst.SessionID,
      (list) => {
        // Sticky notices first, then the newest first.
        const order = (notice: Notice) => `${Number(notice.Top)}${ovService.sortableDate(notice.dtCreated)}`;
        notices = list
          .map((notice) => [order(notice), notice] as const)
          .sort(([a], [b]) => (a < b ? 1 : a > b ? -1 : 0))
          .map(([, notice]) => notice);
        const isSent = ({ UIN, Msg }: Notice) => ovService.IM(UIN) && textOf(Msg) === textOf(sent.text);
        if (sent.text && list.some(isSent)) {
          draft.removeSent(sent.text);
          if (!draft.text) close();
          sent.keep("");
          endPublishing();
        } else if (publishing && publishing !== overdue && publishing.session === ovConst.SessionID) {
          publishing.retryTimer ??= setTimeout(load, publishTimeoutMs, publishing);
        } else {
          failPublishing();
        }
        draw();
      },
    ]);
  }

  function write(): void {
    if (!mayPost()) {
      root.$broadcast("ErrorMsg", [5, ovService.Error(5)]);
      return;
    }
    isWriting = true;
    expires = ensureFuture(expires, 23, 59);
    drawNow();
    page?.querySelector("textarea")?.focus();
  }

  function close(): void {
    const hasFocus = page?.contains(document.activeElement);
    isWriting = false;
    drawNow();
    if (hasFocus) page?.querySelector<HTMLElement>("#newNotice")?.focus();
  }

  function publish(): void {
    const text = draft.text.trim();
    root.$broadcast("playSound", ["EnterBtn"]);
    if (!text || publishing || !ovConst.LoggedIn) return;
    sent.keepAtOnce(text);
    publishing = { session: ovConst.SessionID };
    awaitResult();
    const Expired = ovService.formatDate(ensureFuture(expires, 23, 59), "dd.mm.yyyy.hh.nn.ss.zzz", true);
    const notice = { Expired, Sticky: isSticky, Msg: toCrlf(text) };
    root.SendCMDToServer([CMD.cs_add_new_bbs, ovConst.SessionID, JSON.stringify(notice)]);
    // The response proves that the server has read the notice, however slow the connection is.
    load();
    draw();
  }

  /** Reports the failure in a toast, since the user may have left the board. */
  function failPublishing(): void {
    if (publishing) toast(text("board.notSent"), "error", notificationDurationMs);
    endPublishing();
  }

  function endPublishing(): void {
    if (publishing) endResultWait();
    clearTimeout(publishing?.retryTimer);
    publishing = undefined;
    draw();
  }

  function drawNow(): void {
    if (page?.hidden !== false) return;
    const newNotice = html`<button type="button" id="newNotice" class="ov-primary" @click=${write}>${text("board.write")}</button>`;
    drawFramePage(page, {
      title: text("board.title"),
      tools: mayPost() && !isWriting ? newNotice : nothing,
      close: () => root.leavePage(),
      body: html`${isWriting ? form() : nothing}
        ${notices?.slice(0, drawnCount).map(card)}
        ${notices?.length || isWriting ? nothing : notices ? emptyState("calendar-o", text("board.empty")) : loadingState()}`,
    });
  }

  function onScroll({ target }: Event): void {
    const { scrollHeight, clientHeight, scrollTop } = target as Element;
    if (drawnCount >= (notices?.length ?? 0) || scrollHeight - clientHeight - scrollTop > loadMarginPx) return;
    drawnCount += pageSize;
    draw();
  }

  function form(): TemplateResult {
    const keys = (event: KeyboardEvent) => {
      const isPlain = !(event.shiftKey || event.ctrlKey || event.altKey || event.isComposing);
      if (event.key === "Enter" && isPlain) publish();
      else if (event.key === "Escape") close();
      else return;
      event.preventDefault();
      event.stopPropagation();
    };
    return html`<section class="ov-card ov-card-form">
      <textarea
        rows="4"
        placeholder=${text("input.placeholder")}
        aria-label=${text("board.write")}
        .value=${draft.text}
        @input=${({ target }: Event) => draft.keep((target as HTMLTextAreaElement).value)}
        @keydown=${keys}
      ></textarea>
      <div class="ov-form-row ov-wrap">
        ${dateTimeField("expires", `${text("board.until")}:`, ensureFuture(expires, 23, 59), (moment) => {
          expires = moment;
          draw();
        })}
        ${checkbox("sticky", text("board.onTop"), isSticky, (checked) => {
          isSticky = checked;
        })}
        <div class="ov-page-buttons">
          <button type="button" id="publishNotice" class="ov-primary" ?disabled=${publishing !== undefined} @click=${publish}>${text("board.publish")}</button>
          ${toolButton({ icon: "times", label: text("close"), run: close })}
        </div>
      </div>
    </section>`;
  }

  function card({ UIN, DisplayName, Msg, dtCreated, Top }: Notice): TemplateResult {
    const text = drawPlainText(textOf(Msg));
    const time = dtCreated && ovService.formatDate(ovService.utcTime(dtCreated), "hh:nn dd.mm.yyyy");
    return html`<article class="ov-card ov-notice-card" ?data-top=${Top}>
      <header>
        ${personPicture(UIN, DisplayName, undefined, "small")}
        <button
          type="button"
          class="ov-link"
          ?disabled=${ovService.IM(UIN)}
          @click=${() => void root.$broadcast("OpenPrivate", [UIN])}
        >
          ${DisplayName}
        </button>
        ${Top ? icon("thumb-tack") : nothing}
        <time class="ov-item-time">${time}</time>
      </header>
      <div class="ov-notice-text">${unsafeHTML(text.text)}</div>
    </article>`;
  }

  function refresh(): void {
    if (page?.hidden === false || publishing) load();
  }

  root.$on("refreshBBS", () => whenPointerIdle(refresh));
  root.$on("serverRefused", endPublishing);
  // The board may have changed while the client was disconnected.
  root.registerRightsCheck("setRightsBBS", refresh);

  return {
    show(element) {
      page = element;
      page.addEventListener("scroll", onScroll, { capture: true });
      drawnCount = pageSize;
      void Promise.all([draft.load("after"), sent.load()]).then(() => load());
      drawNow();
      const keys = [{ key: ovConst.keyCodes.n, altKey: true, func: write }];
      // `show` is called again for the visible board when it changes.
      if (!root.hotKeyDispatcher.isRegistered("BBS")) root.hotKeyDispatcher.addPreset("BBS", keys, document);
    },
    hide: () => void root.hotKeyDispatcher.removePreset("BBS"),
  };
}
