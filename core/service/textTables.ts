import { readFileSync } from "node:fs";
import { error, messageOf } from "./quorlConsole.ts";
import { OVPathes } from "./records.ts";
import { myReplace } from "./text.ts";

type Texts = Record<string, string>;

/**
 * Texts of the host itself: its numbered errors and the tray menu. English until the page sets a language. Loaded on
 * first use, because the start of the program would have to wait for them.
 */
let errors: Texts | undefined;
let system: Texts | undefined;
const errorTexts = (): Texts => (errors ??= load("hosttextsource/en.errors") ?? {});
const systemTexts = (): Texts => (system ??= load("hosttextsource/en.system") ?? {});
/** Texts of the chat server's errors for the log. The page has its own. */
let serverErrors: Texts | undefined;

/** Loads the texts of a language. Returns false if it has no system texts; the previous ones then stay. */
export function loadTexts(language: string): boolean {
  errors = load(`hosttextsource/${language}.errors`) ?? errors;
  const loaded = load(`hosttextsource/${language}.system`);
  system = loaded ?? system;
  return loaded !== undefined;
}

/** Returns a text of the tray menu. */
export const ovLang = (id: number): string => systemTexts()[id] ?? "";

/** Returns the text of a numbered error of the host, with its parameters inserted. */
export const ovError = (id: number, params: unknown): string => myReplace(errorTexts()[id] ?? "", params);

/** SQLite's error code for a full disk. */
const sqliteFull = 13;

/** Returns why something failed, in the user's language if it is a common system error. */
export function causeText(failure: unknown): string {
  for (let cause = failure; cause instanceof Error; cause = cause.cause) {
    const { code = "", errcode } = cause as NodeJS.ErrnoException & { errcode?: number };
    const text = errorTexts()[errcode === sqliteFull ? "ENOSPC" : code];
    if (text) return text;
  }
  return messageOf(failure);
}

/** Returns the text of a server error for the log, or an empty text if the number is unknown. */
export function serverErrorText(id: unknown, params: unknown): string {
  serverErrors ??= load("textsource/errors/client/ru.errors") ?? {};
  return myReplace(serverErrors[Number(id)] ?? "", params);
}

function load(name: string): Texts | undefined {
  const path = `${OVPathes.Modules}${name}.json`;
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (failure) {
    error(`Fail load ${path}: ${messageOf(failure)}`);
    return undefined;
  }
}
