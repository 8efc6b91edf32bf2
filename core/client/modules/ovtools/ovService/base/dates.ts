/** Times as the server writes them, and as people read them. */
import { ovConst } from "../../../../source/service/ovConst.ts";

declare module "../ovServices.ts" {
  interface OvService extends DateMembers {}
}
type DateMembers = typeof dateMembers;

/** What a record of the server carries of its time. */
interface Timed {
  dtUTC?: string | null;
  dt?: string | null;
}

/**
 * Writes a date, or a time of the server ("dd.mm.yyyy.hh.nn.ss", maybe with milliseconds), in a format of the tokens
 * below. Each token counts once. Nothing gives an empty text.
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
 * Turns a time of the server, which is in UTC, into local time; with `utc` a local time into UTC. Takes a date, a
 * number of milliseconds, the text of a time, or a record that has one.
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

/** The moment of a time of the server, in UTC unless it is a local one. */
export function wireDate(text: string, utc = true): Date {
  const { year, month, day, hour, minute, second, ms } = wireFields(text);
  return utc
    ? new Date(Date.UTC(year, month - 1, day, hour, minute, second, ms))
    : new Date(year, month - 1, day, hour, minute, second, ms);
}

const daysBefore1970 = 719_162; // since 1 January of year 1

/** A file's time as uploads carry it: milliseconds of the UTC day, ".", number of the day since year 1. */
function fileTimeStamp(time: Date | number | string = Date.now()): string {
  const ms = new Date(time).getTime();
  const day = Math.floor(ms / ovConst.oneDay);
  return `${ms - day * ovConst.oneDay}.${day + daysBefore1970 + 1}`;
}

/** A duration as "01:02:05"; short, for less than an hour, as "02:05". */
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

/** In this order, so that no token is taken for a part of another; the names come last, whose letters are no tokens. */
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

/** It takes as long to make a format as to draw a message. */
const monthFormats = new Map<string, Intl.DateTimeFormat>();

/** Beside a day the name takes another form in Russian and Ukrainian: "март", but "5 марта". */
function monthName(month: number, length: "long" | "short", withDay: boolean): string {
  const key = `${ovConst.Lang} ${length} ${withDay}`;
  const format =
    monthFormats.get(key) ??
    new Intl.DateTimeFormat(ovConst.Lang, { month: length, ...(withDay && { day: "numeric" }) });
  monthFormats.set(key, format);
  const name = format.formatToParts(new Date(2000, month - 1, 1)).find(({ type }) => type === "month");
  return name?.value ?? "";
}

function two(value: number): string {
  return String(value).padStart(2, "0");
}

/** No field is longer than a year: whatever was written there, it is a time that can be shown. */
function wireFields(text: string): TimeFields {
  const [day = 0, month = 0, year = 0, hour = 0, minute = 0, second = 0, ms = 0] = text
    .split(".")
    .map((field) => Number.parseInt(field.slice(0, 4), 10) || 0);
  return { year, month, day, hour, minute, second, ms };
}

function dateFields(date: Date, utc: boolean): TimeFields {
  // A date moved by the zone's offset shows the local fields as its UTC ones.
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
