/**
 * Tools for loosely typed data from the server and the host: numbers may arrive as strings, and a payload can be any
 * JSON value.
 */
declare module "../ovServices.ts" {
  interface OvService extends DataMembers {}
}
type DataMembers = typeof dataMembers;

export type PlainRecord = Record<string, unknown>;

/** Copies the fields of the sources into the target and returns it. Later sources win. */
function Marge<T extends object, S extends object>(target: T, ...sources: (S | null | undefined)[]): T & S {
  return Object.assign(target, ...sources);
}

/**
 * Parses a payload. Objects and arrays are returned unchanged, an empty string becomes an empty object. Invalid JSON,
 * and JSON with a falsy value ("0", "null"), is returned as it is: check the result with `isObject` or `isArray`.
 */
export function StringToObj(value: unknown): unknown {
  if (isObject(value) || isArray(value)) return value;
  if (value === "") return {};
  if (isString(value)) {
    try {
      return JSON.parse(value) || value;
    } catch {
      // Logged below, like all other invalid values.
    }
  }
  const start = isString(value) ? value.slice(0, 20) : value ? String(value) : "";
  console.error(`[StringToObj] Can't convert to JSON, type: ${classTag(value)}, data: ${start}...`);
  return value;
}

/** Converts strings and numbers to a string, and everything else to JSON. */
export function ObjToString(value: undefined): undefined;
export function ObjToString(value: unknown): string;
export function ObjToString(value: unknown): string | undefined {
  if (value === undefined) return undefined;
  if (isString(value) || isNumber(value)) return String(value);
  try {
    return JSON.stringify(value);
  } catch {
    return String(value);
  }
}

function isArray(value: unknown): value is unknown[] {
  return Array.isArray(value);
}

function isString(value: unknown): value is string {
  return classTag(value) === "[object String]";
}

function isNumber(value: unknown): value is number {
  return classTag(value) === "[object Number]";
}

/** Whether the value is a plain object or an instance of one of our classes. */
export function isObject(value: unknown): value is PlainRecord {
  return classTag(value) === "[object Object]";
}

/** Returns false only for an object with at least one field. */
function isObjectEmpty(value: unknown): boolean {
  if (isObject(value)) for (const _ in value) return false;
  return true;
}

function convertIntToBool(value: unknown): boolean {
  return typeof value === "boolean" ? value : looselyEqual(value, 1);
}

/**
 * Returns the first matching index from `start` on, or -1. A negative `start` counts from the end. The number 1 also
 * matches "1".
 */
function inArrayNoStrict(value: unknown, list: readonly unknown[] | null | undefined, start = 0): number {
  if (!list) return -1;
  const from = start < 0 ? Math.max(list.length + start, 0) : start;
  return list.findIndex((item, index) => index >= from && index in list && looselyEqual(item, value));
}

/**
 * Returns the index of the first object whose `field` equals the value, or -1. Without `field`, any of its fields may
 * match.
 */
function findItemInArrayOfObj(list: readonly object[], value: unknown, field?: string, ignoreCase = false): number {
  const wanted = isString(value) ? value.toLowerCase() : undefined;
  const matches = (own: unknown): boolean =>
    ignoreCase ? isString(own) && own.toLowerCase() === wanted : looselyEqual(own, value);
  return list.findIndex((item) => (field ? matches((item as PlainRecord)[field]) : Object.values(item).some(matches)));
}

/** Converts a map to a list of its objects. With `keyField`, each object first gets its key in that field. */
function convertObjToArray<T extends object>(map: Record<string, T | unknown>, keyField?: string, copy = false): T[] {
  const list: T[] = [];
  for (const [key, record] of Object.entries(map)) {
    if (!isObject(record)) continue;
    if (keyField) record[keyField] = key;
    list.push((copy ? { ...record } : record) as T);
  }
  return list;
}

/** Splits a string. A separator at the end doesn't produce an empty last part. */
function StringToArray(text: string | null | undefined, separator: string): string[] {
  if (!text) return [];
  const pieces = text.split(separator);
  if (pieces.at(-1) === "") pieces.pop();
  return pieces;
}

function trim(value: string | number): string {
  return String(value).trim();
}

const letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
const plainAlphabet = `${letters}0123456789-._`;
/** Without characters that are easily confused, because users have to read these passwords. */
const specialAlphabet = `${letters.replace(/[IOlo]/g, "")}123456789-._!@#%$&*`;

/** Returns cryptographically secure random characters, for IDs or, with `special`, for suggested passwords. */
export function RandomHash(length: number, special = false): string {
  const alphabet = special ? specialAlphabet : plainAlphabet;
  // Higher bytes are skipped, because they would make the first characters more likely.
  const limit = 256 - (256 % alphabet.length);
  let text = "";
  while (text.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(length - text.length))) {
      if (byte < limit) text += alphabet[byte % alphabet.length];
    }
  }
  return text;
}

/** The `this` of a task. The task calls `this.next(...)` to start the next one with these arguments. */
interface TaskContext {
  next(...args: unknown[]): void;
  Next(...args: unknown[]): void;
}
type Task<C extends object> = (this: TaskContext & C, ...args: never[]) => void;

/** Runs asynchronous tasks one after the other, each of them once. */
class TaskList<C extends object = object> {
  readonly #tasks: Task<C>[] = [];
  readonly #context: TaskContext & C;

  constructor(options?: C) {
    const next = this.Next.bind(this);
    this.#context = Marge<TaskContext, C>({ next, Next: next }, options);
  }

  AddTask(task: Task<C>): void {
    this.#tasks.push(task);
  }

  Next(...args: unknown[]): void {
    this.#tasks.shift()?.apply(this.#context, args as never[]);
  }

  Run(): void {
    this.Next();
  }
}

function classTag(value: unknown): string {
  return Object.prototype.toString.call(value);
}

function looselyEqual(a: unknown, b: unknown): boolean {
  // biome-ignore lint/suspicious/noDoubleEquals: the server sends numbers as texts
  return a == b;
}

export const dataMembers = {
  Marge,
  StringToObj,
  ObjToString,
  isArray,
  isString,
  isNumber,
  isObject,
  isObjectEmpty,
  convertIntToBool,
  inArrayNoStrict,
  findItemInArrayOfObj,
  convertObjToArray,
  StringToArray,
  trim,
  RandomHash,
  TaskList,
};
