/**
 * Readers of what another client or the server wrote: each brings one field into form, so that whoever uses a record
 * meets texts where it expects texts. `recordOf` puts them together to the reader of a record.
 */
import { shortened } from "../../../source/ui/markup.ts";
import { isObject, type PlainRecord, StringToObj } from "../ovService/base/data.ts";

/** Numbers may arrive as texts, and texts as numbers; what is neither counts as missing. */
export const text = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? `${value}` : "";
export const number = (value: unknown): number => {
  const found = typeof value === "object" ? 0 : Number(value);
  return Number.isFinite(found) ? found : 0;
};
/** How many, or how large: never less than nothing. */
export const amount = (value: unknown): number => Math.max(number(value), 0);
export const flag = (value: unknown): boolean => value === true || value === 1 || value === "1" || value === "true";
/** What stands in one line: names and titles. A longer one is none. */
export const name = (value: unknown): string => shortened(text(value), longestName);
const longestName = 1000;

/** Numbers with commas between, or a list of them. */
export const numbers = (value: unknown): number[] =>
  [value].flat().map(text).join().split(",").filter(Boolean).map(number);

/** The key of a file on the server. It becomes a part of addresses, so it is taken only as the server makes it. */
export const hash = (value: unknown): string => (/^[\da-f]+$/i.test(text(value)) ? text(value) : "");

/** What may be left out, and then stays out of the record that is read. */
export const optional =
  <T>(read: (value: unknown) => T) =>
  (value: unknown): T | undefined =>
    value === undefined || value === null ? undefined : read(value);
/** The same for a number; a text that is none is left out, too. */
export const optionalNumber = (value: unknown): number | undefined => {
  const found = typeof value === "string" && value.trim() ? Number(value) : value;
  return Number.isFinite(found) ? (found as number) : undefined;
};
/** As it came, for whoever knows what it is. */
export const raw = (value: unknown): unknown => value;

type Fields = Record<string, (value: unknown) => unknown>;
type OptionalKeys<F extends Fields> = { [K in keyof F]: undefined extends ReturnType<F[K]> ? K : never }[keyof F];
type Values<F extends Fields> = { [K in Exclude<keyof F, OptionalKeys<F>>]: ReturnType<F[K]> } & {
  [K in OptionalKeys<F>]?: ReturnType<F[K]>;
};
/** A reader that gives null where there is no record. */
export type Reader<T> = (source: unknown) => T | null;
export type Body<R> = R extends Reader<infer T> ? NonNullable<T> : never;

/** A reader of a record, which has the named fields and no others. Where none came, all of them count as missing. */
export function recordOf<F extends Fields>(fields: F): (source: unknown) => Values<F> {
  const rows = Object.entries(fields);
  return (source) => {
    const record = readRecord(source) ?? {};
    const values: PlainRecord = {};
    for (const [name, read] of rows) {
      const value = read(record[name]);
      if (value !== undefined) values[name] = value;
    }
    return values as Values<F>;
  };
}

/** The same, with all other fields as they came. */
export function openRecordOf<F extends Fields>(fields: F): (source: unknown) => Values<F> & PlainRecord {
  const read = recordOf(fields);
  return (source) => ({ ...readRecord(source), ...read(source) });
}

/** A reader of a JSON text, or of a record inside one; it gives null for everything else. */
export function bodyOf<F extends Fields>(fields: F): Reader<Values<F>> {
  const read = recordOf(fields);
  return (source) => {
    const record = readRecord(source);
    return record && read(record);
  };
}

export function readRecord(source: unknown): PlainRecord | null {
  // Several types had a form without JSON once, so a text that is none is no error.
  const value = typeof source === "string" && /^\s*{/.test(source) ? StringToObj(source) : source;
  return isObject(value) ? value : null;
}

export const listOf =
  <T>(read: Reader<T>) =>
  (value: unknown): T[] =>
    Array.isArray(value) ? value.map(read).filter((item) => item !== null) : [];

/** The records of a record, such as users by their number; each learns its key under the given name. */
export const entriesOf =
  <T>(key: string, read: Reader<T>) =>
  (source: unknown): T[] =>
    listOf(read)(
      Object.entries(readRecord(source) ?? {}).map(([name, value]) => isObject(value) && { ...value, [key]: name }),
    );
