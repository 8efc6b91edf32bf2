/**
 * The texts of our own views, by descriptive keys. Texts that have a number stay with `ovService.Lang`; the frequent
 * ones of them have a name in `words`.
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

/** The numbered texts of the most frequent buttons. */
export const words = {
  get ok() {
    return ovService.Lang(13);
  },
  get cancel() {
    return ovService.Lang(33);
  },
  get close() {
    return ovService.Lang(12);
  },
  get delete() {
    return ovService.Lang(519);
  },
};

type Translated<Texts extends typeof en> = keyof Texts;
export type TextKey = keyof typeof en & Translated<typeof ru> & Translated<typeof uk>;

/** Returns a text in the language of the interface: `text("server.unreachable", host)`. */
export function text(key: TextKey, ...items: (string | number)[]): string {
  let next = 0;
  return forNumber(ovConst.LMSG_client?.[key] ?? key, items[0]).replace(/%s/g, (place) =>
    String(items[next++] ?? place),
  );
}
