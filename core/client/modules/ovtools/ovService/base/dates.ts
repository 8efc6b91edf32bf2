/** Converts and formats dates in the server's format. */
import { ovConst } from "../../../../source/service/ovConst.ts";

declare module "../ovServices.ts" {
  interface OvService extends DateMembers {}
}
type DateMembers = typeof dateMembers;

/** The time fields of a server record. */
interface Timed {
  dtUTC?: string | null;
  dt?: string | null;
}

/**
 * Formats a date, or a time of the server ("dd.mm.yyyy.hh.nn.ss", optionally with milliseconds), with the tokens below.
 * Only the first occurrence of each token is replaced. Returns an empty string without a value.
 */
function formatDate(value: Date | string | null | undefined, format: string, utc = false): string {
  if (!value) return "";
  const time = typeof value === "string" ? wireFields(value) : dateFields(value, utc);
  let text = format;
  for (const [token, write] of tokens) {
    if (text.includes(token)) text = text.replace(token, () => write(time, format));
  }
  return text;
}

/**
 * Converts a UTC time of the server to local time or, with `utc`, a local time to UTC. Accepts a date, milliseconds, a
 * time in the server's format, or a record that contains one.
 */
function utcTime(
  value: Date | number | string | Timed | null | undefined,
  utc = false,
  format = "dd.mm.yyyy.hh.nn.ss.zzz",
): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "number" || value instanceof Date) return formatDate(new Date(value), format, utc);
  const text = typeof value === "string" ? value : value.dtUTC || value.dt;
  return text ? formatDate(wireDate(text, !utc), format, utc) : "";
}

/** Parses a time in the server's format, which is UTC unless `utc` is false. */
export function wireDate(text: string, utc = true): Date {
  const { year, month, day, hour, minute, second, ms } = wireFields(text);
  return utc
    ? new Date(Date.UTC(year, month - 1, day, hour, minute, second, ms))
    : new Date(year, month - 1, day, hour, minute, second, ms);
}

const daysBefore1970 = 719_162; // counted from 1 January of year 1

/**
 * Returns a file's time in the format of uploads: milliseconds since midnight UTC, ".", and the number of days since
 * year 1.
 */
function fileTimeStamp(time: Date | number | string = Date.now()): string {
  const ms = new Date(time).getTime();
  const day = Math.floor(ms / ovConst.oneDay);
  return `${ms - day * ovConst.oneDay}.${day + daysBefore1970 + 1}`;
}

/** Returns a duration such as "01:02:05", or "02:05" if `short`. */
export function MyFormatTime(seconds: number | string, short = false): string {
  const total = Math.floor(Number(seconds));
  const parts = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  return (short ? parts.slice(1) : parts).map(two).join(":");
}

interface TimeFields {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  second: number;
  ms: number;
}

/** Longer tokens come before their parts. Month names come last, because their letters could be mistaken for tokens. */
const tokens: [token: string, write: (time: TimeFields, format: string) => string][] = [
  ["?yyyy", ({ year }) => (year === new Date().getFullYear() ? "" : String(year))],
  ["yyyy", ({ year }) => String(year)],
  ["yy", ({ year }) => String(year).slice(2)],
  ["mm", ({ month }) => two(month)],
  ["m", ({ month }) => String(month)],
  ["dd", ({ day }) => two(day)],
  ["d", ({ day }) => String(day)],
  ["hh", ({ hour }) => two(hour)],
  ["h", ({ hour }) => String(hour)],
  ["nn", ({ minute }) => two(minute)],
  ["n", ({ minute }) => String(minute)],
  ["ss", ({ second }) => two(second)],
  ["s", ({ second }) => String(second)],
  ["zzz", ({ ms }) => String(ms).padStart(3, "0")],
  ["MMM", ({ month }, format) => monthName(month, "long", format.includes("d"))],
  ["MM", ({ month }, format) => monthName(month, "short", format.includes("d"))],
];

/** Cached, because creating a format takes as long as drawing a message. */
const monthFormats = new Map<string, Intl.DateTimeFormat>();

/** In Russian and Ukrainian, the name has another form next to a day: "март", but "5 марта". */
function monthName(month: number, length: "long" | "short", withDay: boolean): string {
  const key = `${ovConst.Lang} ${length} ${withDay}`;
  const format =
    monthFormats.get(key) ??
    new Intl.DateTimeFormat(ovConst.Lang, { month: length, ...(withDay && { day: "numeric" }) });
  monthFormats.set(key, format);
  // The format keeps the time zone in which it was created, so the first of the month could fall into the last one.
  const name = format.formatToParts(new Date(2000, month - 1, 15)).find(({ type }) => type === "month");
  return name?.value ?? "";
}

function two(value: number): string {
  return String(value).padStart(2, "0");
}

/** Each field is cut to four digits, so that even an invalid time can be displayed. */
function wireFields(text: string): TimeFields {
  const [day = 0, month = 0, year = 0, hour = 0, minute = 0, second = 0, ms = 0] = text
    .split(".")
    .map((field) => Number.parseInt(field.slice(0, 4), 10) || 0);
  return { year, month, day, hour, minute, second, ms };
}

function dateFields(date: Date, utc: boolean): TimeFields {
  // Shifted by the time zone's offset, the UTC fields of the date contain the local time.
  const shown = utc ? date : new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return {
    year: shown.getUTCFullYear(),
    month: shown.getUTCMonth() + 1,
    day: shown.getUTCDate(),
    hour: shown.getUTCHours(),
    minute: shown.getUTCMinutes(),
    second: shown.getUTCSeconds(),
    ms: shown.getUTCMilliseconds(),
  };
}

export const dateMembers = { formatDate, utcTime, fileTimeStamp, MyFormatTime };
