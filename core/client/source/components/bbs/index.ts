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
import { dateTimeField, isInFuture } from "../../ui/dateTimeField.ts";
import { emptyState, icon, loadingState, toolButton } from "../../ui/elements.ts";
import { checkbox } from "../../ui/fields.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { toast } from "../../ui/overlays.ts";
import { personPicture } from "../../ui/person.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text, words } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";

type Notice = ServerMessages[typeof CMD.sc_bbs_body][number];

const { QBBSPost } = CMD.RS;
/** So many notices are drawn at first, and again so many whenever their reader comes near to the end. */
const pageSize = 50;
const edge = 600;
/** A notice that is not on the board so long after the server has read it is lost. */
const patience = 10_000;
/** What stands on the board, without the sign that old clients wrote for a line end, and some servers write. */
const wordsOf = (text: string): string => toCrlf(text.replaceAll("\u041e\u00ac", ""));

/** The server was told to publish a notice. */
interface Publishing {
  session: string;
  /** Waits for it since the server has read that, and the board was still without it. */
  lastLook?: ReturnType<typeof setTimeout>;
}

/** The board on which everybody reads what concerns all, until it expires. */
export function createView(root: RootScope): View<"BBS"> {
  const draft = new PersistedText(root, "BBS");
  let place: HTMLElement | undefined;
  let notices: Notice[] | undefined;
  let drawn = pageSize;
  let isWriting = false;
  let isSticky = false;
  let expires: Date | undefined;
  /** A notice on its way: its text stays in the field until the board has it, be it after a new start. */
  const sent = new PersistedText(root, "BBSSent");
  /** Until it is decided, whoever presses Enter once more means the same notice. */
  let publishing: Publishing | undefined;

  const mayPost = () => ovService.checkRights(QBBSPost);
  const draw = scheduleDraw(drawNow);

  /** `overdue`: what is given up if the board is still without it. */
  function load(overdue?: Publishing): void {
    root.SendCMDToServer([
      CMD.cs_get_bbs,
      ovConst.SessionID,
      (list) => {
        // The sticky ones first, and the newest first among each.
        const order = (notice: Notice) => `${Number(notice.Top)}${ovService.sortableDate(notice.dtCreated)}`;
        notices = list
          .map((notice) => [order(notice), notice] as const)
          .sort(([a], [b]) => (a < b ? 1 : a > b ? -1 : 0))
          .map(([, notice]) => notice);
        const isSent = ({ UIN, Msg }: Notice) => ovService.IM(UIN) && wordsOf(Msg) === wordsOf(sent.text);
        if (sent.text && list.some(isSent)) {
          draft.removeSent(sent.text);
          if (!draft.text) close();
          sent.keep("");
          allowNext();
        } else if (publishing && publishing !== overdue && publishing.session === ovConst.SessionID) {
          publishing.lastLook ??= setTimeout(load, patience, publishing);
        } else {
          giveUp();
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
    expires = isInFuture(expires, 23, 59);
    drawNow();
    place?.querySelector("textarea")?.focus();
  }

  function close(): void {
    const hasFocus = place?.contains(document.activeElement);
    isWriting = false;
    drawNow();
    if (hasFocus) place?.querySelector<HTMLElement>("#newNotice")?.focus();
  }

  function publish(): void {
    const text = draft.text.trim();
    root.$broadcast("playSound", ["EnterBtn"]);
    if (!text || publishing || !ovConst.LoggedIn) return;
    sent.keepAtOnce(text);
    publishing = { session: ovConst.SessionID };
    awaitResult();
    const Expired = ovService.formatDate(isInFuture(expires, 23, 59), "dd.mm.yyyy.hh.nn.ss.zzz", true);
    const notice = { Expired, Sticky: isSticky, Msg: toCrlf(text) };
    root.SendCMDToServer([CMD.cs_add_new_bbs, ovConst.SessionID, JSON.stringify(notice)]);
    // On a line that stalls the notice may arrive at any time: only this answer tells that it has been read.
    load();
    draw();
  }

  /** Its author may have gone on to something else. */
  function giveUp(): void {
    if (publishing) toast(text("board.notSent"), "error", notificationDurationMs);
    allowNext();
  }

  function allowNext(): void {
    if (publishing) endResultWait();
    clearTimeout(publishing?.lastLook);
    publishing = undefined;
    draw();
  }

  function drawNow(): void {
    if (place?.hidden !== false) return;
    const newNotice = html`<button type="button" id="newNotice" class="ov-primary" @click=${write}>${ovService.Lang(557)}</button>`;
    drawFramePage(place, {
      title: ovService.Lang(556),
      tools: mayPost() && !isWriting ? newNotice : nothing,
      close: () => root.leavePage(),
      body: html`${isWriting ? form() : nothing}
        ${notices?.slice(0, drawn).map(card)}
        ${notices?.length || isWriting ? nothing : notices ? emptyState("calendar-o", ovService.Lang(657)) : loadingState()}`,
    });
  }

  function scrolled({ target }: Event): void {
    const { scrollHeight, clientHeight, scrollTop } = target as Element;
    if (drawn >= (notices?.length ?? 0) || scrollHeight - clientHeight - scrollTop > edge) return;
    drawn += pageSize;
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
        placeholder=${ovService.Lang(27)}
        aria-label=${ovService.Lang(557)}
        .value=${draft.text}
        @input=${({ target }: Event) => draft.keep((target as HTMLTextAreaElement).value)}
        @keydown=${keys}
      ></textarea>
      <div class="ov-form-row ov-wrap">
        ${dateTimeField("expires", `${ovService.Lang(559)}:`, isInFuture(expires, 23, 59), (moment) => {
          expires = moment;
          draw();
        })}
        ${checkbox("sticky", ovService.Lang(560), isSticky, (checked) => {
          isSticky = checked;
        })}
        <div class="ov-page-buttons">
          <button type="button" id="publishNotice" class="ov-primary" ?disabled=${publishing !== undefined} @click=${publish}>${ovService.Lang(558)}</button>
          ${toolButton({ icon: "times", label: words.close, run: close })}
        </div>
      </div>
    </section>`;
  }

  function card({ UIN, DisplayName, Msg, dtCreated, Top }: Notice): TemplateResult {
    const text = drawPlainText(wordsOf(Msg));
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
    if (place?.hidden === false || publishing) load();
  }

  root.$on("refreshBBS", () => whenPointerIdle(refresh));
  root.$on("serverRefused", allowNext);
  // After a break the board may have other notices.
  root.registerRightsCheck("setRightsBBS", refresh);

  return {
    show(element) {
      place = element;
      place.addEventListener("scroll", scrolled, { capture: true });
      drawn = pageSize;
      void Promise.all([draft.load("after"), sent.load()]).then(() => load());
      drawNow();
      const keys = [{ key: ovConst.keyCodes.n, altKey: true, func: write }];
      // News on the board show it again.
      if (!root.hotKeyDispatcher.isRegistered("BBS")) root.hotKeyDispatcher.addPreset("BBS", keys, document);
    },
    hide: () => void root.hotKeyDispatcher.removePreset("BBS"),
  };
}
