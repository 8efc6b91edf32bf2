import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { actionsFor, menuEntries } from "../../core/client/source/ui/contributions.ts";

test("shows menu entries in their group, only where they fit, until removed", () => {
  ovConst.MyRightsSet = [true, false];
  const place = actionsFor<number>()("copy", "remove");
  const chosen: string[] = [];
  let changes = 0;
  place.addEventListener("change", () => changes++);
  const add = (id: string, group: "copy" | "remove", more = {}) =>
    place.add({ id, group, icon: "", label: (n) => `${id} ${n}`, run: (n) => void chosen.push(`${id} ${n}`), ...more });
  const plugin = new AbortController();
  add("delete", "remove");
  add("link", "copy", { order: 2, fits: (n: number) => n > 1 });
  add("text", "copy", { order: 1, right: 1 });
  add("secret", "copy", { right: (n: number) => (n > 1 ? 2 : 1) });
  place.add({ id: "note", group: "remove", icon: "", label: () => "note", run: () => {} }, plugin);

  const menu = (subject: number) =>
    menuEntries(place, subject).map(({ label, apart }) => (apart ? `| ${label}` : label));
  assert.deepEqual(menu(2), ["text 2", "link 2", "| delete 2", "note"]);
  assert.deepEqual(menu(1), ["secret 1", "text 1", "| delete 1", "note"]);
  menuEntries(place, 2)[1]?.run?.();
  assert.deepEqual(chosen, ["link 2"]);

  plugin.abort();
  assert.deepEqual(menu(2), ["text 2", "link 2", "| delete 2"]);
  assert.equal(changes, 6);
});
