/** Texts and date formats of the date pickers in the language of the interface. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    datePickerTexts: typeof datePickerTexts;
  }
}

interface PickedDate {
  year: number;
  /** Zero-based. */
  month: number;
  day: number;
}

/**
 * Use it as `.i18n=${ovService.datePickerTexts()}` of a date picker. Dates are written as 05.03.2024. With `past`, all
 * dates are in the past, so that "80" means 1980.
 */
function datePickerTexts(past = false): PickerTexts {
  const key = `${ovConst.Lang} ${past}`;
  const texts = cachedTexts.get(key) ?? makeTexts(past);
  cachedTexts.set(key, texts);
  return texts;
}

type PickerTexts = ReturnType<typeof makeTexts>;
/** Cached, because a picker that gets a new object rewrites its date over what the user is typing. */
const cachedTexts = new Map<string, PickerTexts>();

function makeTexts(past: boolean) {
  const names = (options: Intl.DateTimeFormatOptions, dates: Date[]) => {
    const format = new Intl.DateTimeFormat(ovConst.Lang, options);
    return dates.map((date) => format.format(date).replace(/^./u, (first) => first.toUpperCase()));
  };
  const months = Array.from({ length: 12 }, (_, month) => new Date(2024, month, 1));
  const days = Array.from({ length: 7 }, (_, day) => new Date(2024, 8, day + 1)); // 1 September 2024 is a Sunday
  return {
    monthNames: names({ month: "long" }, months),
    weekdays: names({ weekday: "long" }, days),
    weekdaysShort: names({ weekday: "short" }, days),
    firstDayOfWeek: ovConst.Lang === "en" ? 0 : 1,
    today: text("calendar.today"),
    cancel: text("cancel"),
    formatDate: ({ year, month, day }: PickedDate) => ovService.formatDate(`${day}.${month + 1}.${year}`, "dd.mm.yyyy"),
    parseDate: (typed: string) => parseDate(typed, past),
  };
}

/**
 * Parses typed dates such as "5.3.24" or "05/03/2024". Without a year, it is the next such day, or with `past` the last
 * one.
 */
function parseDate(typed: string, past: boolean): PickedDate | undefined {
  const now = new Date();
  const thisYear = now.getFullYear();
  const [day = 0, month = 0, typedYear] = typed.split(/\D+/).filter(Boolean).map(Number);
  const isOver = new Date(thisYear, month - 1, day + 1) <= now;
  const isToCome = new Date(thisYear, month - 1, day) > now;
  const year = typedYear ?? thisYear + (past ? -Number(isToCome) : Number(isOver));
  const century = past && 2000 + year > thisYear ? 1900 : 2000;
  const date = new Date(year < 100 ? century + year : year, month - 1, day);
  if (date.getMonth() !== month - 1 || date.getDate() !== day) return undefined;
  return { year: date.getFullYear(), month: month - 1, day };
}

registerOvServiceModule("pickerLocale", () => ({ datePickerTexts }));
