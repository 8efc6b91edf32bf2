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
import { shortened } from "../../ui/markup.ts";
import { text } from "../../ui/texts.ts";

interface Line {
  /** Counts from the first line that was loaded, and back from there. */
  number: number;
  text: string;
  /** The first line of a day. */
  day?: string;
}

const rowHeight = 18;
/** So near to the first line that is loaded, the next piece is asked for. */
const edge = 600;
const longestLine = 5000;

/** The client's own logs, read from their end: older lines come as the reader scrolls up. */
export function createView(root: RootScope): View<"ViewLogs"> {
  const list = new LongList<Line>(rowHeight, row, ({ number }) => number);
  list.element.classList.add("ov-log");
  let place: HTMLElement | undefined;
  let span = { min: "", max: "" };
  let range = { from: "", to: "" };
  /** The day that is being read, and where its next piece ends; nothing when all is read. */
  let next: { day: Date; end?: number } | undefined;
  let reading = 0;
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
    // Whoever types a day can leave the calendar, and each day is a question to the host.
    if (range.from < span.min) range.from = span.min;
    if (range.to > span.max) range.to = span.max;
    next = { day: dayOf(range.to) };
    list.items = [];
    problem = "";
    reading++;
    void readOn(reading, true);
    draw();
  }

  async function readOn(mine: number, toEnd = false): Promise<void> {
    const wanted = next;
    if (!wanted) return;
    next = undefined;
    try {
      const piece = await askHost(CMD.ce_get_logs_files, wanted.day.getTime(), wanted.end);
      if (mine !== reading) return;
      const isFirst = !piece?.start;
      if (piece) add(piece.text, isFirst ? wanted.day : undefined);
      next = isFirst ? dayBefore(wanted.day) : { day: wanted.day, end: piece.start };
      draw();
      if (toEnd && list.items.length) list.reveal(list.items.length - 1);
      // Days without a log, and short ones, leave room for more.
      if (next && list.items.length < 200) await readOn(mine, toEnd);
    } catch (failure) {
      if (mine !== reading) return;
      problem = (failure as Error).message;
      draw();
    }
  }

  /** By the calendar: around a change of the clock a day has no twenty-four hours. */
  function dayBefore(day: Date): { day: Date } | undefined {
    const before = new Date(day.getFullYear(), day.getMonth(), day.getDate() - 1);
    return before < dayOf(range.from) ? undefined : { day: before };
  }

  /** What is read stays where it is. */
  function add(piece: string, day?: Date): void {
    const first = list.items[0]?.number ?? 0;
    const texts = piece.replace(/\r?\n$/, "").split(/\r?\n/);
    const lines = texts.map(
      (text, index): Line => ({ number: first - texts.length + index, text: shortened(text, longestLine) }),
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
    if (place?.hidden !== false) return;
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
    drawFramePage(place, {
      title: ovService.Lang(586),
      tools: html`<span class="ov-log-days">${picker("from", text("logs.from"))}–${picker("to", text("logs.to"))}</span>`,
      close: () => root.leavePage(),
      wide: true,
      body: list.items.length ? html`${list.element}` : nothingRead,
    });
  }

  list.element.addEventListener("scroll", () => {
    if (list.element.scrollTop < edge) void readOn(reading);
  });

  return {
    show(element) {
      place = element;
      draw();
      void open();
    },
    hide() {
      reading++;
      next = undefined;
      list.items = [];
    },
  };
}

function dayOf(text: string): Date {
  const [year = 0, month = 1, day = 1] = text.split("-").map(Number);
  return new Date(year, month - 1, day);
}
