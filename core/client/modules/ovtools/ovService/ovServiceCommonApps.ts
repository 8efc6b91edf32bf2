/** Small tools that all projects share. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { Numeric } from "../../cmd/channelRecords.ts";
import type { ListChoice } from "./base/texts.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";
import { detectLang, loadErrorTexts, loadTextSource } from "./textSources.ts";

declare module "./ovServices.ts" {
  interface OvService extends CommonMembers {}
}
type CommonMembers = typeof commonMembers;

/** Returns "1" or "0" for booleans, and converts other values to a string. */
function convertBool(value: unknown): string {
  return typeof value === "boolean" ? String(Number(value)) : String(value);
}

/** Returns `count` characters or items from `start` on, or all the rest without `count`. */
function copy<T extends string | unknown[]>(value: T, start: number, count = 0): T {
  return value.slice(start, count ? start + count : undefined) as T;
}

/** Removes items in place. Does nothing for the index -1 of an unsuccessful search. */
function delArrayItem(list: unknown[], index: number, count = 1): void {
  if (index >= 0) list.splice(index, count || 1);
}

/** Whether this is the UIN of the current user, as a number or a string. */
function IM(uin: unknown): boolean {
  return Number.parseInt(String(uin), 10) === ovConst.UserInfo.UIN;
}

function isValidHostName(text: string): boolean {
  return /^[A-Za-zА-Яа-я\d.-]*$/.test(text) || ovService.isValidIpAddressV6(text);
}

/** Created on first use: at the start, it would take longer than everything else before the login. */
let collator: { lang: string; compare: Intl.Collator["compare"] } | undefined;

/** Compares two values for sorting. Strings are sorted by the alphabet of the interface's language. */
function sortAB<T extends Numeric>(a: T, b: T, descending = false): number {
  const { Lang: lang } = ovConst;
  if (collator?.lang !== lang) collator = { lang, compare: new Intl.Collator(lang).compare };
  const order = typeof a === "string" && typeof b === "string" ? collator.compare(a, b) : Number(a > b) - Number(a < b);
  return descending ? -order : order;
}

/** Converts a time of the server to a string that sorts chronologically, such as "2024.03.05 09:07:03". */
function sortableDate(time: string, noSeconds = false, dateOnly = false): string {
  return ovService.formatDate(time, dateOnly ? "yyyy.mm.dd" : `yyyy.mm.dd hh:nn${noSeconds ? "" : ":ss"}`);
}

/** Returns a date such as "05.03.2024" or, with the time, "05.03.2024 09:07:03". */
function toNormalDate(time: string | string[], withTime = false): string {
  const text = typeof time === "string" ? time : time.join(".");
  return ovService.formatDate(text, withTime ? "dd.mm.yyyy hh:nn:ss" : "dd.mm.yyyy");
}

/**
 * Returns a date such as "05.03.1980", or an empty string if it is unknown. The server sends the first day of 1900
 * then.
 */
function birthday(time: string): string {
  const day = toNormalDate(time);
  return day === "01.01.1900" ? "" : day;
}

/**
 * Returns the time after a number of days, in the server's format for the end of a token. If this computer's clock is
 * slow, the difference is added: otherwise the token could already be expired for the server.
 */
function tokenExpireUTC(days: number): string {
  const lagMs = Math.max(-ovConst.serverClock.offsetMs, 0);
  return ovService.formatDate(new Date(Date.now() + lagMs + days * ovConst.oneDay), "dd.mm.yyyy.hh.nn.ss", true);
}

function GetMaritalStatusList(): ListChoice[] {
  return ovService.getLanguagesItems(151, 157, 1, "chat");
}

/** Returns the countries sorted by name, after the entry "Nothing selected". */
function GetCountriesList(): ListChoice[] {
  const countries = ovService.getLanguagesItems(100, 343, 1).sort((a, b) => sortAB(a.value, b.value));
  return [{ id: "-1", value: text("profile.nothingChosen") }, ...countries];
}

const commonMembers = {
  convertBool,
  copy,
  delArrayItem,
  IM,
  isValidHostName,
  sortAB,
  sortableDate,
  toNormalDate,
  birthday,
  tokenExpireUTC,
  GetMaritalStatusList,
  GetCountriesList,
  detectLang,
  loadTextSource,
  loadErrorTexts,
};

registerOvServiceModule("ovServiceCommonApps", () => commonMembers);
