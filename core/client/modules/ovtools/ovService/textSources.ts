/** Chooses the language of the interface, and loads its tables of texts. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { httpGetter } from "../other/httpGetter.ts";
import { sessionMembers } from "./base/session.ts";
import { ovService } from "./ovServices.ts";

const folder = "modules/textsource/";
const languages = ["en", "ru", "uk"];
export const textSources = ["admin", "common", "chat", "client"] as const;

const fileOf = (source: string, lang: string) => `www/${source}/${lang}.json`;
const errorFile = (lang: string) => `errors/client/${lang}.errors.json`;

/** Requests for the texts of the first screen, by file. */
const pendingRequests = new Map<string, Promise<string>>();

/** Starts loading the texts in the language in which the page will open. */
export function requestFirstTexts(): void {
  const lang = knownLanguage(sessionMembers.storage.get(ovConst.storageFields.lang));
  for (const file of [errorFile(lang), ...textSources.map((source) => fileOf(source, lang))]) {
    const text = httpGetter(folder + file);
    text.catch(() => {}); // `readTable` reports the error
    pendingRequests.set(file, text);
  }
}

function knownLanguage(wanted: unknown): string {
  const asked = wanted && wanted !== "undefined" ? String(wanted) : navigator.language.slice(0, 2).toLowerCase();
  return languages.includes(asked) ? asked : "en";
}

/**
 * Chooses and stores the language, by default the browser's. Returns the path of the chat's texts and the language, as
 * the root controller expects them.
 */
export function detectLang(wanted?: string | null): [path: string, lang: string] {
  const lang = knownLanguage(wanted);
  ovService.storage.put(ovConst.storageFields.lang, lang);
  return [`${folder}www/chat/${lang}`, lang];
}

/** Loads the texts of a source in the current language. If that fails, the previous texts stay. */
export async function loadTextSource(source: (typeof textSources)[number]): Promise<void> {
  const texts = await readTable((lang) => fileOf(source, lang));
  if (texts) ovConst[`LMSG_${source}`] = texts;
}

/** Loads the texts of server errors in the current language. */
export async function loadErrorTexts(): Promise<void> {
  const texts = await readTable(errorFile);
  if (texts) ovConst.ErrorText = texts;
}

async function readTable(fileIn: (lang: string) => string): Promise<Record<string, string> | undefined> {
  const { Lang } = ovConst;
  const file = fileIn(Lang);
  const text = pendingRequests.get(file) ?? httpGetter(folder + file);
  pendingRequests.delete(file);
  try {
    const table = ovService.StringToObj(await text);
    // The user may have switched to another language meanwhile, whose texts may already be loaded.
    if (Lang !== ovConst.Lang) return undefined;
    if (ovService.isObject(table)) return table as Record<string, string>;
    console.error(`The texts of "${file}" are not a table.`);
  } catch (error) {
    console.error(`Texts are missing; those of the language before stay. ${error}`);
  }
  return undefined;
}
