import { readFileSync } from "node:fs";
import { error, messageOf } from "./quorlConsole.ts";
import { OVPathes } from "./records.ts";
import { myReplace } from "./text.ts";

type Texts = Record<string, string>;

/** The texts of the host itself: its numbered errors and the tray menu. English until the page has told a language. */
let errors = load("hosttextsource/en.errors") ?? {};
let system = load("hosttextsource/en.system") ?? {};
/** Errors of the chat server as the log names them; the page has texts of its own. */
let serverErrors: Texts | undefined;

/** Tells whether there are system texts in this language; without them the earlier ones stay. */
export function loadTexts(language: string): boolean {
  errors = load(`hosttextsource/${language}.errors`) ?? errors;
  const loaded = load(`hosttextsource/${language}.system`);
  system = loaded ?? system;
  return loaded !== undefined;
}

/** A text of the tray menu. */
export const ovLang = (id: number): string => system[id] ?? "";

/** The text of a numbered error of the host, with its parameters in place. */
export const ovError = (id: number, params: unknown): string => myReplace(errors[id] ?? "", params);

/** Why something failed: in the user's language where the system's own reason is a frequent one. */
export function causeText(failure: unknown): string {
  for (let cause = failure; cause instanceof Error; cause = cause.cause) {
    const text = errors[(cause as NodeJS.ErrnoException).code ?? ""];
    if (text) return text;
  }
  return messageOf(failure);
}

/** What one of the server's errors says, for the log; empty for a number without a text. */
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
