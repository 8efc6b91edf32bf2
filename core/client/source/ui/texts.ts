/**
 * The words of our own screens, by telling keys: headings, hints, empty states. Texts that have a number stay with
 * `ovService.Lang`, the frequent ones of them have a name in `words`.
 *
 * To add a text: put its key and wording into modules/textsource/www/client/en.json, then the same key into ru.json and
 * uk.json beside it, in the same place. Each "%s" is filled by the next item. A key that is missing in one of them does
 * not compile where it is used. The texts of the language are loaded with the others.
 */
import { forNumber } from "../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import type en from "../../modules/textsource/www/client/en.json";
import type ru from "../../modules/textsource/www/client/ru.json";
import type uk from "../../modules/textsource/www/client/uk.json";
import { ovConst } from "../service/ovConst.ts";

/** The numbered texts that stand on most buttons. */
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

export type TextKey = keyof typeof en & keyof typeof ru & keyof typeof uk;

/** text("server.unreachable", host): the text in the language of the interface. */
export function text(key: TextKey, ...items: (string | number)[]): string {
  let next = 0;
  return forNumber(ovConst.LMSG_client?.[key] ?? key, items[0]).replace(/%s/g, (place) =>
    String(items[next++] ?? place),
  );
}
