import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { personPicture } from "../../ui/person.ts";
import { rowKeys } from "../../ui/rowKeys.ts";
import { text } from "../../ui/texts.ts";
import { clickInMessages } from "../chatFrame/chatClicks.ts";
import { ContextPane, contextHint, type Hit } from "./contextPane.ts";
import type { SearchScope } from "./scope.ts";

const pageSize = 30;
/** Distance from the end of the list at which more hits are requested. */
const loadMarginPx = 60;
const typingDelayMs = 700;
const requestTimeoutMs = 18_000;

/** A request for a page of hits. */
interface Request {
  mark: string;
  query: string;
  cursor: string;
  timeout: ReturnType<typeof setTimeout>;
}

/** Searches the whole history of a dialog on the server, and shows each hit with the messages around it. */
export function createView(root: RootScope): View<"HistorySearch"> {
  const context = new ContextPane(root);
  const input = document.createElement("input");
  let container: HTMLElement | undefined;
  let scope: SearchScope | undefined;
  let dialogBefore = "";
  let typingTimer: ReturnType<typeof setTimeout> | undefined;

  let hits: Hit[] = [];
  let chosen: Hit | undefined;
  /** The latest request. Answers to earlier ones are ignored. */
  let request: Request | undefined;
  let isLoading = false;
  let nextCursor = "";
  let problem = "";

  function search(): void {
    clearTimeout(typingTimer);
    const query = input.value.replace(/[\r\n]+/g, " ").trim();
    if (query === request?.query && !problem) return;
    if (query.length < 3 && !/^#\S/.test(query)) {
      clear();
      draw();
      return;
    }
    ask(query, "");
  }

  function clear(): void {
    clearTimeout(request?.timeout);
    request = undefined;
    isLoading = false;
    hits = [];
    chosen = undefined;
    nextCursor = "";
    problem = "";
    context.reset();
  }

  function ask(query: string, cursor: string): void {
    if (!cursor) clear();
    clearTimeout(request?.timeout);
    const digits = Math.floor(Math.random() * 2 ** 32).toString(16);
    const mark = `ui-search-${digits.toUpperCase().padStart(8, "0")}`;
    const mine: Request = { mark, query, cursor, timeout: setTimeout(() => fail(mine, ""), requestTimeoutMs) };
    request = mine;
    isLoading = true;
    problem = "";
    draw();
    root.SendCMDToServer([
      CMD.cs_search_history,
      ovConst.SessionID,
      ...[mark, query, "auto", "ui", "auto", pageSize, cursor, true, JSON.stringify(scope ?? {}), "[]"],
      (answer) => {
        // After a refused request, each answer reaches the callback of the request before. `Context` tells them apart.
        if (!request || (answer.Context ? answer.Context !== request.mark : request !== mine)) return;
        if (answer.Status === "error") return fail(request, answer.Message);
        clearTimeout(request.timeout);
        isLoading = false;
        problem = "";
        hits = [...hits, ...answer.Items];
        nextCursor = answer.HasMore ? answer.NextCursor : "";
        draw();
      },
    ]);
  }

  function fail(failed: Request, reason: string): void {
    if (request !== failed) return;
    clearTimeout(failed.timeout);
    isLoading = false;
    nextCursor = "";
    problem = `${text("historySearch.failed")}${reason ? `: ${reason}` : ""}`;
    draw();
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    drawFramePage(container, {
      title: html`<span class="ov-input ov-history-field">${icon("search")}${input}</span>`,
      close: () => root.leavePage(),
      wide: true,
      body: html`<div class="ov-history-search">
        <div class="ov-hits" role="listbox" aria-label=${text("historySearch.title")} @keydown=${rowKeys} @scroll=${scrolled}>
          ${hits.map(row)} ${status()}
        </div>
        ${chosen ? context.element : html`<div class="ov-history-context">${emptyState("history", contextHint())}</div>`}
      </div>`,
    });
  }

  function status(): TemplateResult | string | typeof nothing {
    if (problem) return html`<p role="alert">${problem}</p>`;
    if (isLoading) return html`<p>${text("historySearch.loading")}</p>`;
    return request && !hits.length ? html`<p>${text("historySearch.nothing")}</p>` : nothing;
  }

  function scrolled({ currentTarget }: Event): void {
    const { scrollHeight, clientHeight, scrollTop } = currentTarget as Element;
    if (nextCursor && !isLoading && request && scrollHeight - clientHeight - scrollTop <= loadMarginPx)
      ask(request.query, nextCursor);
  }

  function row(hit: Hit): TemplateResult {
    const { SenderUIN, DateUTC, SnippetParts, Snippet, NormalizedMessage, MessageText } = hit;
    const name = root.getDisplayName(SenderUIN) || `UIN ${SenderUIN}`;
    const time = ovService.formatDate(ovService.utcTime(DateUTC), "dd.mm.yyyy hh:nn");
    const text = SnippetParts.length
      ? SnippetParts.map(({ Text, Hit: isHit }) => (isHit ? html`<mark>${Text}</mark>` : Text))
      : Snippet || NormalizedMessage?.RenderText || MessageText;
    const isChosen = hit === chosen;
    return html`<div
      class="ov-item"
      role="option"
      tabindex=${isChosen || (!chosen && hit === hits[0]) ? 0 : -1}
      aria-selected=${isChosen}
      @click=${() => {
        chosen = hit;
        draw();
        context.show(hit);
      }}
    >
      ${personPicture(SenderUIN, name, undefined, "small")}
      <span class="ov-item-text">
        <span class="ov-item-line">${name} · ${time}</span>
        <span class="ov-snippet">${text}</span>
      </span>
    </div>`;
  }

  input.addEventListener("input", () => {
    clearTimeout(typingTimer);
    typingTimer = setTimeout(search, typingDelayMs);
  });
  input.addEventListener("keydown", (event) => {
    if (event.key === "Enter") search();
    if (event.key === "ArrowDown") container?.querySelector<HTMLElement>(".ov-hits [tabindex='0']")?.focus();
  });
  // Links, files and players act as in the dialog.
  context.element.addEventListener("click", (event) => clickInMessages(root, context.element, event));

  return {
    show(element, params) {
      container = element;
      if (!params) return;
      scope = params;
      if (!root.isHistoryFrame(root.GetChatTypeID())) dialogBefore = root.GetChatTypeID();
      if (params.Kind === "conf") root.SetHistoryChannel(params.ID);
      else root.SetHistoryPrivate(params.ID);
      clear();
      context.enter(params);
      input.value = "";
      input.placeholder = text("historySearch.placeholder");
      input.ariaLabel = input.placeholder;
      draw();
      input.focus();
    },
    hide() {
      clear();
      const dialog = readDialogId(dialogBefore);
      if (!root.isHistoryFrame(root.GetChatTypeID()) || !dialog) return;
      if (dialog.type === "UID") root.SetConf(dialog.id);
      else root.SetPrivate(dialog.id);
    },
  };
}
