import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";

/** Cached, since creating a format takes longer than using it a hundred times. */
const weekdayFormats = new Map<string, Intl.DateTimeFormat>();

function weekday(time: Date): string {
  const options = { weekday: "short", timeZone: "UTC" } as const;
  const format = weekdayFormats.get(ovConst.Lang) ?? new Intl.DateTimeFormat(ovConst.Lang, options);
  weekdayFormats.set(ovConst.Lang, format);
  // A format keeps the time zone in which it was created, but the computer may change to another one.
  return format.format(Date.UTC(time.getFullYear(), time.getMonth(), time.getDate()));
}

/** A short time for lists: the time for today, the weekday for the last week, otherwise the date ("5 Mar"). */
export function shortTime(time: Date): string {
  const midnight = new Date().setHours(0, 0, 0, 0);
  const days = Math.ceil((midnight - time.getTime()) / ovConst.oneDay);
  if (days <= 0) return ovService.formatDate(time, "hh:nn");
  return days < 7 ? weekday(time) : ovService.formatDate(time, "d MM ?yyyy").trim();
}

/** The date as a heading: "05 Mar 2026". */
export const longDate = (time: Date): string => ovService.formatDate(time, "dd MM yyyy");
