import { readFileSync } from "node:fs";
import { error, messageOf } from "../quorlConsole.ts";
import { OVPathes } from "../records.ts";
import { myReplace } from "../text.ts";

type Texts = Record<string, string>;

/** The texts of the host itself: its numbered errors and the tray menu. English until the page has told a language. */
let errors = load("en.errors") ?? {};
let system = load("en.system") ?? {};

/** Tells whether there are system texts in this language; without them the earlier ones stay. */
export function loadTexts(language: string): boolean {
  errors = load(`${language}.errors`) ?? errors;
  const loaded = load(`${language}.system`);
  system = loaded ?? system;
  return loaded !== undefined;
}

/** A text of the tray menu. */
export const ovLang = (id: number, items?: unknown): string => fill(system, id, items);
/** The text of a numbered error, with its parameters in place. */
export const ovError = (id: number, items?: unknown): string => fill(errors, id, items);

const fill = (texts: Texts, id: number, items: unknown): string => myReplace(texts[id] ?? "", items);

function load(name: string): Texts | undefined {
  const path = `${OVPathes.Modules}hosttextsource/${name}.json`;
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (failure) {
    error(`Fail load ${path}: ${messageOf(failure)}`);
    return undefined;
  }
}
