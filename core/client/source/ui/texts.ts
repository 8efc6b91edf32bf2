/**
 * The texts of the window, by descriptive keys. The keys of older texts stand for a number, see textNumbers.ts.
 *
 * To add a text: put its key and wording into modules/textsource/www/client/en.json, then the same key into ru.json and
 * uk.json beside it, in the same position. Each "%s" is replaced by the next item.
 */
import { forNumber } from "../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import type en from "../../modules/textsource/www/client/en.json";
import type ru from "../../modules/textsource/www/client/ru.json";
import type uk from "../../modules/textsource/www/client/uk.json";
import { ovConst } from "../service/ovConst.ts";
import { type NumberedText, textNumbers } from "./textNumbers.ts";

type Untranslated<Texts> = Exclude<keyof typeof en, keyof Texts>;
/** Always `never`: otherwise the compiler names the language and the texts that it lacks. */
type Missing<Keys extends { ru: never; uk: never }> = Keys["ru" | "uk"];
export type TextKey =
  keyof typeof en | keyof typeof textNumbers | Missing<{ ru: Untranslated<typeof ru>; uk: Untranslated<typeof uk> }>;

const numbers: { readonly [K in TextKey]?: NumberedText } = textNumbers;

/** Returns a text in the language of the interface: `text("server.unreachable", host)`. */
export function text(key: TextKey, ...items: (string | number)[]): string {
  const number = numbers[key];
  if (number) return ovService.Lang(typeof number === "number" ? { id: number, items } : { ...number, items });
  let next = 0;
  return forNumber(ovConst.LMSG_client?.[key] ?? key, items[0]).replace(/%s/g, (place) =>
    String(items[next++] ?? place),
  );
}
