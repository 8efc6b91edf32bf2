import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../service/ovConst.ts";

/** To make one takes longer than to use it a hundred times. */
const weekdays = new Map<string, Intl.DateTimeFormat>();

function weekday(time: Date): string {
  const format = weekdays.get(ovConst.Lang) ?? new Intl.DateTimeFormat(ovConst.Lang, { weekday: "short" });
  weekdays.set(ovConst.Lang, format);
  return format.format(time);
}

/** When something was, as short as a list needs it: the time of today, the weekday of this week, else the day: "5 Mar". */
export function shortTime(time: Date): string {
  const midnight = new Date().setHours(0, 0, 0, 0);
  const days = Math.ceil((midnight - time.getTime()) / ovConst.oneDay);
  if (days <= 0) return ovService.formatDate(time, "hh:nn");
  return days < 7 ? weekday(time) : ovService.formatDate(time, "d MM ?yyyy").trim();
}

/** The day above what happened on it: "05 Mar 2026". */
export const longDate = (time: Date): string => ovService.formatDate(time, "dd MM yyyy");
