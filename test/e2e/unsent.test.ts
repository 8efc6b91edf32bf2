import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { hurry, logIn } from "./fixtures/session.ts";
import { BORIS, holds, input, message, OLENA, open, row, write } from "./fixtures/talk.ts";

const session = (client: { page: { evaluate<T>(read: () => T): Promise<T> } }) =>
  client.page.evaluate(() => ovConst.SessionID);

test("what was sent into a dead line comes back, whatever is sent before that", async () => {
  await using server = await startServer();
  for (const name of ["boris", "olena"]) server.say(name, "ann", "Hello!");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await hurry(ann);
  await open(ann, OLENA);
  server.lose(CMD.cs_private_msg, 3);
  await write(ann, "For Olena");
  await open(ann, BORIS);
  await write(ann, "One");
  await write(ann, "Two");
  const before = await session(ann);
  // The dialogs come late: the next text is sent before anybody knows what is missing.
  server.delay(CMD.cs_get_private_dialogs, 2000);
  server.cut();
  await ann.page.waitForFunction((before) => ovConst.LoggedIn && ovConst.SessionID !== before, before);
  await input(ann).focus();
  await write(ann, "Three");
  await message(ann, "Three").waitFor();
  await holds(ann, "One\nTwo");
  // Another dialog is open: its row tells, and so do words.
  await ann.page.getByText(`Not sent to ${OLENA}`).waitFor();
  await row(ann, OLENA).locator(".ov-unsent").waitFor();
  await open(ann, OLENA);
  await holds(ann, "For Olena");
  await row(ann, OLENA).locator(".ov-unsent").waitFor({ state: "detached" });
});
