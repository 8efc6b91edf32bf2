/**
 * Readers for data from other clients and the server. Each converts one field to its expected type, so that the code
 * behind it can rely on that type. `recordOf` combines them into the reader of a record.
 */
import { shorten } from "../../../source/ui/markup.ts";
import { isObject, type PlainRecord, StringToObj } from "../ovService/base/data.ts";

/** Numbers may be sent as texts, and texts as numbers. Any other type counts as missing. */
export const text = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? `${value}` : "";
export const number = (value: unknown): number => {
  const found = typeof value === "object" ? 0 : Number(value);
  return Number.isFinite(found) ? found : 0;
};
/** A count or size, never negative. */
export const amount = (value: unknown): number => Math.max(number(value), 0);
export const flag = (value: unknown): boolean => value === true || value === 1 || value === "1" || value === "true";
/** A single line of text, such as a name or title, shortened to a maximum length. */
export const name = (value: unknown): string => shorten(text(value), maxNameLength);
const maxNameLength = 1000;

/** Reads an array, or numbers separated by commas. */
export const numbers = (value: unknown): number[] =>
  [value].flat().map(text).join().split(",").filter(Boolean).map(number);

/** The hash of a file on the server. Only hexadecimal digits are valid, because it becomes part of URLs. */
export const hash = (value: unknown): string => (/^[\da-f]+$/i.test(text(value)) ? text(value) : "");

/** For fields that may be missing, and are then left out of the result. */
export const optional =
  <T>(read: (value: unknown) => T) =>
  (value: unknown): T | undefined =>
    value === undefined || value === null ? undefined : read(value);
/** An optional number. Texts that aren't numbers are left out as well. */
export const optionalNumber = (value: unknown): number | undefined => {
  const found = typeof value === "string" && value.trim() ? Number(value) : value;
  return Number.isFinite(found) ? (found as number) : undefined;
};
/** Returns the value unchecked. */
export const raw = (value: unknown): unknown => value;

type Fields = Record<string, (value: unknown) => unknown>;
type OptionalKeys<F extends Fields> = { [K in keyof F]: undefined extends ReturnType<F[K]> ? K : never }[keyof F];
type Values<F extends Fields> = { [K in Exclude<keyof F, OptionalKeys<F>>]: ReturnType<F[K]> } & {
  [K in OptionalKeys<F>]?: ReturnType<F[K]>;
};
/** Reads a record. Returns null if the source isn't one. */
export type Reader<T> = (source: unknown) => T | null;
export type Body<R> = R extends Reader<infer T> ? NonNullable<T> : never;

/** Creates a reader that returns only the given fields. If the source isn't a record, all fields count as missing. */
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

/** Like `recordOf`, but keeps all other fields unchecked. */
export function openRecordOf<F extends Fields>(fields: F): (source: unknown) => Values<F> & PlainRecord {
  const read = recordOf(fields);
  return (source) => ({ ...readRecord(source), ...read(source) });
}

/** Reads a JSON text or an object. Returns null for anything else. */
export function bodyOf<F extends Fields>(fields: F): Reader<Values<F>> {
  const read = recordOf(fields);
  return (source) => {
    const record = readRecord(source);
    return record && read(record);
  };
}

export function readRecord(source: unknown): PlainRecord | null {
  // Old versions of some message types contain plain text instead of JSON, which isn't an error.
  const value = typeof source === "string" && /^\s*{/.test(source) ? StringToObj(source) : source;
  return isObject(value) ? value : null;
}

export const listOf =
  <T>(read: Reader<T>) =>
  (value: unknown): T[] =>
    Array.isArray(value) ? value.map(read).filter((item) => item !== null) : [];

/** Reads an object of records, such as users by their number. Each record gets its key as the field `key`. */
export const entriesOf =
  <T>(key: string, read: Reader<T>) =>
  (source: unknown): T[] =>
    listOf(read)(
      Object.entries(readRecord(source) ?? {}).map(([name, value]) => isObject(value) && { ...value, [key]: name }),
    );
