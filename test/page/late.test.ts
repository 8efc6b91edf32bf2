import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { lazyUnit } from "../../core/client/modules/ovtools/other/lazy.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";

const { root } = ovComponents;

test("passes all events in order to a unit that loads with the first one", async () => {
  const heard: (string | undefined)[] = [];
  const loading = Promise.withResolvers<void>();
  let loads = 0;
  lazyUnit(root, ["openKanbanUrl", "closeKanban"], async () => {
    loads++;
    await loading.promise;
    return {
      openKanbanUrl(url) {
        heard.push(url);
        if (url === "a") root.$broadcast("openKanbanUrl", ["from within"]);
        if (url === "b") throw new Error("This one fails");
      },
      closeKanban: () => void heard.push("closed"),
    };
  });
  root.$broadcast("openKanbanUrl", ["a"]);
  root.$broadcast("openKanbanUrl", ["b"]);
  root.$broadcast("closeKanban");
  loading.resolve();
  await turn();
  root.$broadcast("openKanbanUrl", ["c"]);
  assert.deepEqual(heard, ["a", "b", "closed", "from within", "c"]);
  assert.equal(loads, 1);
});

test("retries loading a unit with the next event", async () => {
  const heard: string[] = [];
  let isThere = false;
  lazyUnit(root, ["openForumUrl"], async () => {
    if (!isThere) throw new Error("The file is missing");
    return { openForumUrl: (url) => void heard.push(url) };
  });
  root.$broadcast("openForumUrl", ["lost"]);
  await turn();
  isThere = true;
  root.$broadcast("openForumUrl", ["taken"]);
  await turn();
  assert.deepEqual(heard, ["taken"]);
});
