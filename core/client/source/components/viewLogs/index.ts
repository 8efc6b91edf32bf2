import "@vaadin/date-picker";
import type { DatePicker } from "@vaadin/date-picker";
import { html, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { View } from "../../service/views.ts";
import { restoreDate } from "../../ui/dateTimeField.ts";
import { emptyState } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { LongList } from "../../ui/longList.ts";
import { shorten } from "../../ui/markup.ts";
import { text } from "../../ui/texts.ts";

interface Line {
  /** Negative, counted from the end of the log, so that it stays the same when older lines are added. */
  number: number;
  text: string;
  /** Set for the first line of a day. */
  day?: string;
}

const rowHeight = 18;
/** Distance from the top at which older lines are loaded. */
const loadMarginPx = 600;
const maxLineLength = 5000;

/** Shows the client's own logs from their end. Older lines are loaded as the user scrolls up. */
export function createView(root: RootScope): View<"ViewLogs"> {
  const list = new LongList<Line>(rowHeight, row, ({ number }) => number);
  list.element.classList.add("ov-log");
  let container: HTMLElement | undefined;
  /** The first and the last day that have logs. */
  let span = { min: "", max: "" };
  /** The days that the user has chosen. */
  let range = { from: "", to: "" };
  /** The next day to read, and where its next chunk ends. Undefined when everything is loaded. */
  let next: { day: Date; end?: number } | undefined;
  /** Incremented when other days are chosen, so that chunks of the earlier ones are ignored. */
  let generation = 0;
  let problem = "";

  async function open(): Promise<void> {
    try {
      const { minDate, maxDate } = await askHost(CMD.ce_get_logs_list);
      span = { min: minDate.replaceAll(".", "-"), max: maxDate.replaceAll(".", "-") };
      if (span.max) choose(span.max, span.max);
      else draw();
    } catch (failure) {
      problem = (failure as Error).message;
      draw();
    }
  }

  function choose(from: string, to: string): void {
    range = from <= to ? { from, to } : { from: to, to: from };
    // A typed date can be outside the calendar's range, and each day takes a request to the host.
    if (range.from < span.min) range.from = span.min;
    if (range.to > span.max) range.to = span.max;
    next = { day: dayOf(range.to) };
    list.items = [];
    problem = "";
    generation++;
    void loadMore(generation, true);
    draw();
  }

  async function loadMore(mine: number, toEnd = false): Promise<void> {
    const position = next;
    if (!position) return;
    next = undefined;
    try {
      const chunk = await askHost(CMD.ce_get_logs_files, position.day.getTime(), position.end);
      if (mine !== generation) return;
      const isFirst = !chunk?.start;
      if (chunk) add(chunk.text, isFirst ? position.day : undefined);
      next = isFirst ? dayBefore(position.day) : { day: position.day, end: chunk.start };
      draw();
      if (toEnd && list.items.length) list.reveal(list.items.length - 1);
      // Reads on if short logs, or days without one, don't fill the view.
      if (next && list.items.length < 200) await loadMore(mine, toEnd);
    } catch (failure) {
      if (mine !== generation) return;
      problem = (failure as Error).message;
      draw();
    }
  }

  /** Counts calendar days, as days with a clock change don't have 24 hours. */
  function dayBefore(day: Date): { day: Date } | undefined {
    const before = new Date(day.getFullYear(), day.getMonth(), day.getDate() - 1);
    return before < dayOf(range.from) ? undefined : { day: before };
  }

  /** Adds lines above the others, and keeps the scroll position. */
  function add(chunk: string, day?: Date): void {
    const first = list.items[0]?.number ?? 0;
    const texts = chunk.replace(/\r?\n$/, "").split(/\r?\n/);
    const lines = texts.map(
      (text, index): Line => ({ number: first - texts.length + index, text: shorten(text, maxLineLength) }),
    );
    if (day && lines[0]) lines[0].day = ovService.formatDate(day, "dd.mm.yyyy");
    const { scrollTop } = list.element;
    list.items = [...lines, ...list.items];
    list.element.scrollTop = scrollTop + lines.length * rowHeight;
  }

  function row({ text, day }: Line): TemplateResult {
    return html`<div ?data-day=${day !== undefined} title=${text}>${day ? html`<b>${day}</b> ` : ""}${text}</div>`;
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    const picker = (name: "from" | "to", label: string) => html`<vaadin-date-picker
      id="logs-${name}"
      accessible-name=${label}
      auto-open-disabled
      .i18n=${ovService.datePickerTexts(true)}
      .min=${span.min}
      .max=${span.max}
      .value=${live(range[name])}
      @change=${({ target }: Event) => {
        const picker = target as DatePicker;
        const chosen = { ...range, [name]: picker.value };
        if (picker.value) choose(chosen.from, chosen.to);
        else restoreDate(picker, range[name]);
      }}
    ></vaadin-date-picker>`;
    const nothingRead = emptyState("file-text-o", problem || text("logs.empty"));
    drawFramePage(container, {
      title: text("logs.title"),
      tools: html`<span class="ov-log-days">${picker("from", text("logs.from"))}–${picker("to", text("logs.to"))}</span>`,
      close: () => root.leavePage(),
      wide: true,
      body: list.items.length ? html`${list.element}` : nothingRead,
    });
  }

  list.element.addEventListener("scroll", () => {
    if (list.element.scrollTop < loadMarginPx) void loadMore(generation);
  });

  return {
    show(element) {
      container = element;
      draw();
      void open();
    },
    hide() {
      generation++;
      next = undefined;
      list.items = [];
    },
  };
}

function dayOf(text: string): Date {
  const [year = 0, month = 1, day = 1] = text.split("-").map(Number);
  return new Date(year, month - 1, day);
}
