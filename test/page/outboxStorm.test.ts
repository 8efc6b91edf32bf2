// The storm test of test/e2e without windows, and therefore with more messages in less time. Connections die and break,
// and the user is removed from conferences and added again.
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { joinLines } from "../../core/client/source/service/outbox/drafts.ts";
import { createOutbox, type RefusedMessage } from "../../core/client/source/service/outbox/outbox.ts";
import {
  findLoadedMessage,
  isListedDialog,
  latestIndex,
} from "../../core/client/source/service/outbox/serverRequests.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { ovDialogsList } from "../../core/client/source/service/ovDialogsList/index.ts";
import { addConference, sendConferences } from "../../demo/conferences.ts";
import { startServer } from "../../demo/server.ts";
import { randomFrom } from "../random.ts";
import { PageSession } from "./pageSession.ts";

const { root } = ovComponents;
const page = new PageSession();
ovDialogsList(root);
const { drafts, sendText, forward, returnToDraft: giveUp } = createOutbox(root);
Object.assign(root, { getDisplayName: () => "somebody" });

const { FILE_NEW, FORWARD, TEXT, TEXT_MODIFY } = CMD.msgType;
/** Everything that is lost on a dead connection. */
const said = [
  CMD.cs_private_msg,
  CMD.cs_put_msg2txt_channel,
  CMD.cs_make_forward,
  CMD.cs_try_to_change_private_message,
  CMD.cs_try_to_change_conf_message,
] as const;
const marksIn = (text: string) => text.match(/<\d+>/g) ?? [];

test("keeps each text, edit, comment and file in exactly one place", async () => {
  await using server = await startServer();
  const { store } = server.hub;
  const [ann, boris, olena] = ["ann", "boris", "olena"].map((login) => server.uin(login)) as [number, number, number];
  const conferences = ["One", "Two"].map(
    (name) => addConference(store, { name, owner: olena, members: [ann, boris] }).id,
  );
  for (const place of ["ann", ...conferences]) server.say("olena", place, "Hello!");
  server.say("boris", "ann", "Hello!");
  const dialogs = [`UIN-${boris}`, `UIN-${olena}`, ...conferences.map((id) => `UID-${id}`)];
  const offers = new Set<RefusedMessage>();
  root.$on("messageRefused", (_event, [message]) => {
    offers.add(message);
    message.delivered.addEventListener("abort", () => offers.delete(message));
  });
  root.$on("dialogGone", (_event, [dialog]) => void (isListedDialog(root, dialog) && giveUp(dialog)));
  const ready = page.event("restoreMessage");
  await page.login(server, "ann");
  await ready;

  const random = randomFrom(400);
  /** The maximum number of places for each mark. */
  const expected = new Map<string, number>();
  const changed = new Set<string>();

  async function act(mark: string, dialog: string): Promise<void> {
    const kind = random(6);
    const index = latestIndex(root, dialog);
    const newest = findLoadedMessage(root, dialog, index);
    const name = `${dialog} ${index}`;
    expected.set(mark, 1);
    if (kind === 0) {
      void root.sendMessage(dialog, { Msg: JSON.stringify({ Hash: mark, FileName: "a.txt" }), MsgType: FILE_NEW });
    } else if (kind === 1 && newest?.MsgType === TEXT && ovConst.LoggedIn) {
      forward(dialog, index, dialogs.slice(0, 2), mark, () => {});
      expected.set(mark, 2);
    } else if (kind === 2 && newest?.MsgType === TEXT && marksIn(newest.Msg).length && !changed.has(name)) {
      changed.add(name);
      const text = newest.Msg.replaceAll("\r", "") + mark;
      if (!sendText(dialog, text, { edit: index })) drafts.replaceEdit(dialog, undefined, { index, text });
    } else {
      await drafts.whenLoaded(dialog);
      const text = joinLines(drafts.text(dialog), mark);
      if (!sendText(dialog, text, {})) drafts.setText(dialog, text);
    }
  }

  async function blow(): Promise<void> {
    const kind = random(4);
    const id = conferences[random(2)] ?? 0;
    if (kind === 0) {
      for (const line of server.clients("ann")) line.send = () => {};
    } else if (kind === 1) {
      for (const code of said) server.lose(code, 1000);
    } else if (kind === 2) {
      store.run("DELETE FROM members WHERE dialog = ? AND uin = ?", id, ann);
      server.push("ann", CMD.sc_tech_kick, { UID: id, UIN: ann });
    }
    await pause(random(20));
  }

  async function calm(): Promise<void> {
    const restored = page.event("restoreMessage");
    page.lose(server);
    server.faults.clear();
    await restored;
    const back =
      "INSERT OR IGNORE INTO members (dialog, uin, got, read) SELECT id, ?, last, last FROM dialogs WHERE id = ?";
    for (const id of conferences) store.run(back, ann, id);
    for (const client of server.clients("ann")) sendConferences(server.hub, client);
    await pause(100);
    // By the second response, the page has compared its messages with the server's.
    for (let times = 0; times < 2; times++) {
      const { promise, resolve } = Promise.withResolvers<unknown>();
      root.SendCMDToServer([CMD.cs_private_get_dialog_msg_states, ovConst.SessionID, boris, resolve]);
      await promise;
    }
  }

  // No number is part of another one, because a server may censor words.
  for (let number = 1000; number < 1400; number++) {
    const held = dialogs.filter((dialog) => isListedDialog(root, dialog));
    await act(`<${number}>`, held[random(held.length)] ?? `UIN-${boris}`);
    if (random(4) === 0) await pause(random(30));
    if (random(10) === 0) await blow();
    if (random(20) === 0) await calm();
  }
  for (let times = 0; times < 3; times++) {
    await calm();
    for (const { resend: again } of offers) again();
  }
  await pause(300);

  const counts = new Map<string, number>();
  const count = (marks: readonly string[]) => {
    for (const mark of marks) counts.set(mark, (counts.get(mark) ?? 0) + 1);
  };
  const sql = `SELECT text FROM messages WHERE type NOT IN (${FORWARD}, ${TEXT_MODIFY})`;
  for (const { text } of store.rows<{ text: string }>(sql)) count(marksIn(text));
  for (const dialog of dialogs) {
    await drafts.whenLoaded(dialog);
    count(marksIn(drafts.text(dialog)));
    // The text that an edit adds is at its end.
    for (const { text } of drafts.edits(dialog)) count(marksIn(text).slice(-1));
  }
  const wrong = [...expected].flatMap(([mark, places]) => {
    const found = counts.get(mark) ?? 0;
    // A comment that no dialog has is returned to its author once.
    return found >= 1 && found <= places ? [] : `${mark} is in ${found} places`;
  });
  assert.deepEqual(wrong, []);
});
