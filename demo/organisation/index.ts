import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { broadcast } from "../broadcasts.ts";
import { addConference } from "../conferences.ts";
import { addContact, addGroup } from "../contacts.ts";
import { type Dialog, dialogOf, post, privateDialog } from "../dialogs.ts";
import type { FileStore } from "../files.ts";
import type { Hub } from "../hub.ts";
import { changeText, eraseMessage, react } from "../messages.ts";
import { findPerson, type NewPerson } from "../people.ts";
import { fillFileArea } from "./area.ts";
import type { PostedMessage } from "./bodies.ts";
import { conversations, type Talk } from "./conversations.ts";
import { driveAround } from "./driver.ts";
import { colleagues, leads, trialLogins } from "./people.ts";

export const ORGANISATION = "Linden Workshop";
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** Text templates, which the trial users find in the menu beside the input. */
const phrases = {
  en: ["On my way!", "I am in a meeting and write later.", "Done. Please have a look."],
  uk: ["Вже йду!", "Я на нараді, напишу згодом.", "Готово. Подивіться, будь ласка."],
};

/** Returns the people of the demo organisation. */
export function organisationPeople(): NewPerson[] {
  return colleagues.map(([login, name, sex, WorkDept, WorkPosition, presence], index) => {
    const picture = join(import.meta.dirname, "../pictures", `${login}.jpg`);
    return {
      login,
      name,
      sex,
      presence,
      email: `${login}@linden.example`,
      lead: leads.has(login),
      ...(trialLogins.includes(login) ? { password: login } : {}),
      ...(existsSync(picture) ? { picture: readFileSync(picture) } : {}),
      profile: { WorkDept, WorkPosition, WorkCompanyName: ORGANISATION, WorkPhone: String(201 + index) },
    };
  });
}

/** Fills dialogs, conferences, notice board and contacts, as if people had worked here for days. */
export async function fillOrganisation(hub: Hub, files: FileStore): Promise<void> {
  const { store } = hub;
  const uin = (login: string) => {
    const person = findPerson(store, { login });
    if (!person) throw new Error(`nobody is called ${login}`);
    return person.uin;
  };
  const now = Date.now();
  for (const talk of conversations) await addConversation(hub, files, talk, now, uin);

  await fillFileArea(store, files, trialLogins.map(uin));
  driveAround(store, uin("yurii"), now);
  for (const login of trialLogins) {
    const texts = Object.fromEntries(phrases[login === "ann" ? "en" : "uk"].map((text, index) => [index + 1, text]));
    store.run("INSERT INTO templates VALUES (?, ?)", uin(login), JSON.stringify(texts));
    const group = addGroup(store, uin(login), login === "ann" ? "Next door" : "Поруч");
    for (const friend of ["maya", "ingrid", "samuel"]) addContact(store, uin(login), group, uin(friend));
    const people = ["maya", "samuel"].map(uin);
    const text = "The stairs are being painted on Thursday. Please take the lift.";
    broadcast(hub, uin(login), { people, type: 1, text, time: now - 20 * DAY });
  }
  const notices = [
    ["samuel", "Forgotten password or a new device? Write to me or call 211.", 1, 9],
    [
      "ingrid",
      "The bicycle rack behind the workshop is open to everyone.\r\nPlease leave the left side free for deliveries.",
      0,
      3,
    ],
  ] as const;
  for (const [login, text, sticky, days] of notices) {
    const sql = "INSERT INTO board (uin, text, sticky, time, expires) VALUES (?, ?, ?, ?, ?)";
    store.run(sql, uin(login), text, sticky, now - days * DAY, now + 60 * DAY);
  }
}

/** Returns the time of "3d 09:12" (three days ago at that time) or "25m" (minutes ago). */
function timeOf(when: string, now: number): number {
  const [, days, hours, minutes, ago] = when.match(/^(?:(\d+)d (\d+):(\d+)|(\d+)m)$/) ?? [];
  if (ago) return now - Number(ago) * MINUTE;
  const day = new Date(now);
  day.setDate(day.getDate() - Number(days));
  return day.setHours(Number(hours), Number(minutes), 0, 0);
}

async function addConversation(
  hub: Hub,
  files: FileStore,
  talk: Talk,
  now: number,
  uin: (login: string) => number,
): Promise<void> {
  const { store } = hub;
  const people = talk.people.map(uin);
  const [first = 0, second = 0] = people;
  const dialog: Dialog = talk.conference
    ? addConference(store, { ...talk.conference, owner: first, members: people })
    : privateDialog(store, first, second);
  const before: PostedMessage[] = [];
  for (const [when, who, said, after = {}] of talk.lines) {
    const [author, time] = [uin(who), timeOf(when, now)];
    const [type, text] = typeof said === "string" ? [CMD.msgType.TEXT, said] : await said({ files, time, before, uin });
    const message = post(hub, dialog, author, type, text, time);
    before.push({ ...message, author });
    if (after.edited) changeText(hub, dialog, author, message.idx, after.edited, time + MINUTE);
    if (after.erased) eraseMessage(hub, dialog, author, message.idx, time + MINUTE);
    for (const [code, logins] of Object.entries(after.reactions ?? {})) {
      for (const login of logins) react(hub, dialog, uin(login), message.idx, code, time + 2 * MINUTE);
    }
  }
  const last = dialogOf(store, dialog.id)?.last ?? 0;
  store.run("UPDATE members SET got = ?, read = ? WHERE dialog = ?", last, last, dialog.id);
  for (const [login, unread] of Object.entries(talk.unread ?? {})) {
    const read = (before.at(-unread)?.idx ?? 1) - 1;
    store.run("UPDATE members SET got = ?, read = ? WHERE dialog = ? AND uin = ?", read, read, dialog.id, uin(login));
  }
}
