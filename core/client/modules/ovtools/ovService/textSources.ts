/** The language of the interface, and the tables of texts that lie beside the page. */
import { ovConst } from "../../../source/service/ovConst.ts";
import { httpGetter } from "../other/httpGetter.ts";
import { ovService } from "./ovServices.ts";

const folder = "modules/textsource/";
const languages = ["en", "ru", "uk"];

/**
 * Chooses the language, the browser's own when none is given, and remembers it. Gives the path of the chat's texts and
 * the language, as the root controller's change of language takes them.
 */
export function detectLang(wanted?: string | null): [path: string, lang: string] {
  const asked = wanted && wanted !== "undefined" ? wanted : navigator.language.slice(0, 2).toLowerCase();
  const lang = languages.includes(asked) ? asked : "en";
  ovService.storage.put(ovConst.storageFields.lang, lang);
  return [`${folder}www/chat/${lang}`, lang];
}

/** Loads the texts of a source ("chat", "common", "admin") in the present language; a failure leaves the old ones. */
export async function loadTextSource(source: string): Promise<void> {
  const texts = await readTable((lang) => `www/${source}/${lang}.json`);
  if (texts) ovConst[`LMSG_${source}`] = texts;
}

/** Loads the texts of the server's errors in the present language. */
export async function loadErrorTexts(): Promise<void> {
  const texts = await readTable((lang) => `errors/client/${lang}.errors.json`);
  if (texts) ovConst.ErrorText = texts;
}

async function readTable(pathIn: (lang: string) => string): Promise<Record<string, string> | undefined> {
  const { Lang } = ovConst;
  const path = pathIn(Lang);
  try {
    const table = ovService.StringToObj(await httpGetter(folder + path));
    // Another language may have been chosen meanwhile, whose texts can be here already.
    if (Lang !== ovConst.Lang) return undefined;
    if (ovService.isObject(table)) return table as Record<string, string>;
    console.error(`The texts of "${path}" are not a table.`);
  } catch (error) {
    console.error(`Texts are missing; those of the language before stay. ${error}`);
  }
  return undefined;
}
