import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";

/** To make one takes longer than to use it a hundred times. */
const formats = new Map<string, Intl.DateTimeFormat>();

function written(time: Date, name: string, options: Intl.DateTimeFormatOptions): string {
  const key = `${ovConst.Lang} ${name}`;
  const format = formats.get(key) ?? new Intl.DateTimeFormat(ovConst.Lang, options);
  formats.set(key, format);
  return format.format(time);
}

const hour = "2-digit";
const minute = "2-digit";

/** When something was, as short as a list needs it: the time of today, the weekday of this week, else the date. */
export function shortTime(time: Date, now = new Date()): string {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const days = Math.ceil((midnight - time.getTime()) / ovConst.oneDay);
  if (days <= 0) return written(time, "time", { hour, minute, hourCycle: "h23" });
  if (days < 7) return written(time, "weekday", { weekday: "short" });
  if (time.getFullYear() === now.getFullYear()) return written(time, "day", { day: "numeric", month: "short" });
  return ovService.formatDate(time, "dd.mm.yy");
}

/** The day above what happened on it: "05 Mar 2026". */
export function longDate(time: Date): string {
  return written(time, "long date", { day: "2-digit", month: "short", year: "numeric" });
}
