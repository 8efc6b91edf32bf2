/**
 * Tools for the loosely typed data that comes from the server and the host: numbers may arrive as texts, and a payload
 * may be anything that JSON can hold.
 */
declare module "../ovServices.ts" {
  interface OvService extends DataMembers {}
}
type DataMembers = typeof dataMembers;

export type PlainRecord = Record<string, unknown>;

/** Copies the fields of the sources into the target, which it gives back; a later source wins. */
function Marge<T extends object, S extends object>(target: T, ...sources: (S | null | undefined)[]): T & S {
  return Object.assign(target, ...sources);
}

/**
 * Reads a payload. Records and lists pass, an empty text is an empty record. What is no JSON, or gives nothing more
 * useful than the text itself ("0", "null"), comes back as it was: test the result with `isObject` or `isArray`.
 */
export function StringToObj(value: unknown): unknown {
  if (isObject(value) || isArray(value)) return value;
  if (value === "") return {};
  if (isString(value)) {
    try {
      return JSON.parse(value) || value;
    } catch {
      // Logged below, like every other value that can't be read.
    }
  }
  const start = isString(value) ? value.slice(0, 20) : value ? String(value) : "";
  console.error(`[StringToObj] Can't convert to JSON, type: ${classTag(value)}, data: ${start}...`);
  return value;
}

/** The text form of texts and numbers, and the JSON text of everything else. */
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

/** A record: a plain object or an instance of one of our classes. */
export function isObject(value: unknown): value is PlainRecord {
  return classTag(value) === "[object Object]";
}

/** True for everything but a record with at least one field. */
function isObjectEmpty(value: unknown): boolean {
  if (isObject(value)) for (const _ in value) return false;
  return true;
}

function convertIntToBool(value: unknown): boolean {
  return typeof value === "boolean" ? value : looselyEqual(value, 1);
}

/** The first index at or after `start`, -1 when there is none; a negative start counts from the end. 1 finds "1". */
function inArrayNoStrict(value: unknown, list: readonly unknown[] | null | undefined, start = 0): number {
  if (!list) return -1;
  const from = start < 0 ? Math.max(list.length + start, 0) : start;
  return list.findIndex((item, index) => index >= from && index in list && looselyEqual(item, value));
}

/** The index of the first record whose field, or any of whose fields when none is named, equals the value; else -1. */
function findItemInArrayOfObj(list: readonly object[], value: unknown, field?: string, ignoreCase = false): number {
  const wanted = isString(value) ? value.toLowerCase() : undefined;
  const matches = (own: unknown): boolean =>
    ignoreCase ? isString(own) && own.toLowerCase() === wanted : looselyEqual(own, value);
  return list.findIndex((item) => (field ? matches((item as PlainRecord)[field]) : Object.values(item).some(matches)));
}

/** The records of a map as a list. With a key field each record learns its own key first. */
function convertObjToArray<T extends object>(map: Record<string, T | unknown>, keyField?: string, copy = false): T[] {
  const list: T[] = [];
  for (const [key, record] of Object.entries(map)) {
    if (!isObject(record)) continue;
    if (keyField) record[keyField] = key;
    list.push((copy ? { ...record } : record) as T);
  }
  return list;
}

/** Cuts a text at the separator; the nothing behind a closing separator is no piece. */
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
/** Without the characters that are easily taken for one another: for passwords that people read. */
const specialAlphabet = `${letters.replace(/[IOlo]/g, "")}123456789-._!@#%$&*`;

/** Random characters from a secure source, for ids and, with `special`, for suggested passwords. */
export function RandomHash(length: number, special = false): string {
  const alphabet = special ? specialAlphabet : plainAlphabet;
  // Bytes above the last whole multiple would favour the first characters.
  const limit = 256 - (256 % alphabet.length);
  let text = "";
  while (text.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(length - text.length))) {
      if (byte < limit) text += alphabet[byte % alphabet.length];
    }
  }
  return text;
}

/** What a task is called with as `this`: it goes on with `this.next(...)`, whose arguments the following task gets. */
interface TaskContext {
  next(...args: unknown[]): void;
  Next(...args: unknown[]): void;
}
type Task<C extends object> = (this: TaskContext & C, ...args: never[]) => void;

/** Asynchronous steps, one after the other, once. */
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
