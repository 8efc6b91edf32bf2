import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { unknownName } from "../../ui/unknownName.ts";

/**
 * Gives people's names to those who draw messages. Whoever is not known yet is looked up, and his name is filled in where
 * `personName` has drawn him.
 */
export function createNameResolver(root: RootScope, placeAll: () => void): (uin: number) => string {
  const wanted = new Set<number>();
  /** The server does not know them either. */
  const nobody = new Set<number>();

  function ask(): void {
    const uins = [...wanted];
    root.$broadcast("getInfoByUserUINs", [
      uins,
      (users) => {
        placeAll();
        for (const { UIN, DisplayName } of users) {
          if (DisplayName === unknownName) {
            nobody.add(UIN);
            continue;
          }
          for (const place of document.querySelectorAll(`.ov-nameless[uin="${UIN}"]`)) place.replaceWith(DisplayName);
        }
      },
    ]);
    wanted.clear();
  }

  return (uin) => {
    const name = root.getDisplayName(uin);
    if (name === unknownName && uin > 0 && !nobody.has(uin)) {
      if (!wanted.size) setTimeout(ask);
      wanted.add(uin);
    }
    return name;
  };
}
