/**
 * Readers of what another client or the server wrote: each brings one field into form, so that whoever uses a record
 * meets texts where it expects texts. `bodyOf` puts them together to the reader of a record.
 */
import { isObject, StringToObj } from "../ovService/base/data.ts";

/** Numbers may arrive as texts, and texts as numbers; what is neither counts as missing. */
export const text = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? `${value}` : "";
export const number = (value: unknown): number => (typeof value === "object" ? 0 : Number(value) || 0);
export const flag = (value: unknown): boolean => value === true || value === 1 || value === "1" || value === "true";
/** User numbers with commas between. */
export const numbers = (value: unknown): number[] => text(value).split(",").map(number).filter(Boolean);

/** The key of a file on the server. It becomes a part of addresses, so it is taken only as the server makes it. */
export const hash = (value: unknown): string => (/^[\da-f]+$/i.test(text(value)) ? text(value) : "");

type Fields = Record<string, (value: unknown) => unknown>;
type Values<F extends Fields> = { [K in keyof F]: ReturnType<F[K]> };
export type Reader<T> = (source: unknown) => T | null;
export type Body<R> = R extends Reader<infer T> ? NonNullable<T> : never;

/** A reader of a JSON text, or of a record inside one; it gives null for everything else. */
export function bodyOf<F extends Fields>(fields: F): Reader<Values<F>> {
  const rows = Object.entries(fields);
  return (source) => {
    const record = readRecord(source);
    return record && (Object.fromEntries(rows.map(([name, read]) => [name, read(record[name])])) as Values<F>);
  };
}

export function readRecord(source: unknown): Record<string, unknown> | null {
  // Several types had a form without JSON once, so a text that is none is no error.
  const value = typeof source === "string" && /^\s*{/.test(source) ? StringToObj(source) : source;
  return isObject(value) ? value : null;
}

export const listOf =
  <T>(read: Reader<T>) =>
  (value: unknown): T[] =>
    Array.isArray(value) ? value.map(read).filter((item) => item !== null) : [];
