/** Small tools that every project has. */

import { ovConst } from "../../../source/service/ovConst.ts";
import type { Numeric } from "../../cmd/channelRecords.ts";
import type { ListChoice } from "./base/texts.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";
import { detectLang, loadErrorTexts, loadTextSource } from "./textSources.ts";

declare module "./ovServices.ts" {
  interface OvService extends CommonMembers {}
}
type CommonMembers = typeof commonMembers;

/** "1" and "0" for booleans, the text form of everything else. */
function convertBool(value: unknown): string {
  return typeof value === "boolean" ? String(Number(value)) : String(value);
}

/** The piece of a text or a list from a place on; without a count the rest of it. */
function copy<T extends string | unknown[]>(value: T, start: number, count = 0): T {
  return value.slice(start, count ? start + count : undefined) as T;
}

/** Removes items in place; the index -1 of a search that found nothing removes nothing. */
function delArrayItem(list: unknown[], index: number, count = 1): void {
  if (index >= 0) list.splice(index, count || 1);
}

/** Whether this is the own user's number, in whatever form it came. */
function IM(uin: unknown): boolean {
  return Number.parseInt(String(uin), 10) === ovConst.UserInfo.UIN;
}

function isValidHostName(text: string): boolean {
  return /^[A-Za-zА-Яа-я\d.-]*$/.test(text) || ovService.isValidIpAddressV6(text);
}

/** Made when something is sorted: that takes the browser longer than all else that the start does before the login. */
let sorting: { lang: string; compare: Intl.Collator["compare"] } | undefined;

/** Compares for sorting: texts by the alphabet of the interface's language. */
function sortAB<T extends Numeric>(a: T, b: T, descending = false): number {
  const { Lang: lang } = ovConst;
  if (sorting?.lang !== lang) sorting = { lang, compare: new Intl.Collator(lang).compare };
  const order = typeof a === "string" && typeof b === "string" ? sorting.compare(a, b) : Number(a > b) - Number(a < b);
  return descending ? -order : order;
}

/** "2024.03.05 09:07:03" of a time of the server: texts that sort like their times. */
function sortableDate(time: string, noSeconds = false, dateOnly = false): string {
  return ovService.formatDate(time, dateOnly ? "yyyy.mm.dd" : `yyyy.mm.dd hh:nn${noSeconds ? "" : ":ss"}`);
}

/** "05.03.2024", or with the time "05.03.2024 09:07:03". */
function toNormalDate(time: string | string[], withTime = false): string {
  const text = typeof time === "string" ? time : time.join(".");
  return ovService.formatDate(text, withTime ? "dd.mm.yyyy hh:nn:ss" : "dd.mm.yyyy");
}

/** "05.03.1980"; empty where nobody has told it, and the server names the first day of 1900. */
function birthday(time: string): string {
  const day = toNormalDate(time);
  return day === "01.01.1900" ? "" : day;
}

/**
 * The moment after a number of days, as the server takes the end of a token. The clock of this computer may be behind, and
 * the server would get a token that has ended already.
 */
function tokenExpireUTC(days: number): string {
  const behind = Math.max(-ovConst.serverClock.offsetMs, 0);
  return ovService.formatDate(new Date(Date.now() + behind + days * ovConst.oneDay), "dd.mm.yyyy.hh.nn.ss", true);
}

function GetMaritalStatusList(): ListChoice[] {
  return ovService.getLanguagesItems(151, 157, 1, "chat");
}

/** The countries by their names, and "Nothing selected" above them. */
function GetCountriesList(): ListChoice[] {
  const countries = ovService.getLanguagesItems(100, 343, 1).sort((a, b) => sortAB(a.value, b.value));
  return [{ id: "-1", value: ovService.Lang({ id: 140, from: "admin" }) }, ...countries];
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
