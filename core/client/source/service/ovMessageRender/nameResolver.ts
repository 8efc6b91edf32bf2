import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { unknownName } from "../../ui/unknownName.ts";

/**
 * Returns a function that gives the names of users for drawing. Unknown users are looked up, and `nameInText` marks the
 * places where their names are filled in later.
 */
export function createNameResolver(root: RootScope, insertPending: () => void): (uin: number) => string {
  const pending = new Set<number>();
  /** Users whom the server doesn't know either. */
  const unknownToServer = new Set<number>();

  function fetchNames(): void {
    const uins = [...pending];
    root.$broadcast("getInfoByUserUINs", [
      uins,
      (users) => {
        insertPending();
        for (const { UIN, DisplayName } of users) {
          if (DisplayName === unknownName) {
            unknownToServer.add(UIN);
            continue;
          }
          for (const place of document.querySelectorAll(`.ov-nameless[uin="${UIN}"]`)) place.replaceWith(DisplayName);
        }
      },
    ]);
    pending.clear();
  }

  return (uin) => {
    const name = root.getDisplayName(uin);
    if (name === unknownName && uin > 0 && !unknownToServer.has(uin)) {
      if (!pending.size) setTimeout(fetchNames);
      pending.add(uin);
    }
    return name;
  };
}
