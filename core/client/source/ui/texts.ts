/**
 * The words of our own screens, by telling keys: headings, hints, empty states. Texts that have a number stay with
 * `ovService.Lang`.
 *
 * To add a text: put its key and wording into modules/textsource/www/client/en.json, then the same key into ru.json and
 * uk.json beside it, in the same place. Each "%s" is filled by the next item. A missing key does not compile, here or
 * at the place of use. For texts that count something, write the forms of the language one after the other, with "|"
 * between: "%s file|%s files", "%s файл|%s файла|%s файлов", and read them with `counted`.
 */
import en from "../../modules/textsource/www/client/en.json" with { type: "json" };
import ru from "../../modules/textsource/www/client/ru.json" with { type: "json" };
import uk from "../../modules/textsource/www/client/uk.json" with { type: "json" };
import { ovConst } from "../service/ovConst.ts";

export type TextKey = keyof typeof en;

const tables: Record<string, Record<TextKey, string>> = { en, ru, uk };

/** text("server.unreachable", host): the text in the language of the interface. */
export function text(key: TextKey, ...items: (string | number)[]): string {
  let next = 0;
  return wording(key).replace(/%s/g, (place) => String(items[next++] ?? place));
}

/** counted("files.count", 5): the form that the number asks for, with the number in the place of "%s". */
export function counted(key: TextKey, count: number): string {
  const forms = wording(key).split("|");
  const order = forms.length > 2 ? ["one", "few", "many"] : ["one"];
  const place = order.indexOf(new Intl.PluralRules(ovConst.Lang).select(count));
  return (forms.at(place) as string).replace("%s", String(count));
}

function wording(key: TextKey): string {
  return (tables[ovConst.Lang] ?? en)[key];
}
