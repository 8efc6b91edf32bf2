import { crc32 } from "node:zlib";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { passwordFits, protect } from "./passwords.ts";
import type { Store } from "./store.ts";

/** A row of the directory. */
export interface Person {
  uin: number;
  login: string;
  email: string;
  name: string;
  sex: number;
  lead: number;
  /** The further members of the profile record, as JSON. */
  profile: string;
  change_id: number;
  /** Checksum of the picture, 0 without one. */
  picture_sum: number;
  /** What the person chose last; it holds while a client of theirs is connected. */
  state: number;
  /** What others see while no client is connected: offline, save for people who are only played. */
  presence: number;
  list_index: number;
  /** Numbers of the rights that the person does not hold, joined by commas. */
  denied: string;
  blocked: number;
}

export interface NewPerson {
  login: string;
  /** Without one nobody can log in as this person; the empty text lets everybody in. */
  password?: string;
  uin?: number;
  name?: string;
  email?: string;
  sex?: number;
  lead?: boolean;
  /** Further members of the profile record, by their names on the wire; `WorkDept` makes the tree of contacts. */
  profile?: Record<string, string>;
  /** A JPEG. */
  picture?: Buffer;
  presence?: number;
  denied?: number[];
}

const COLUMNS = `uin, login, email, name, sex, lead, profile, change_id, picture_sum, state, presence, list_index,
  denied, blocked`;

export function addPerson(store: Store, person: NewPerson): number {
  const { login, name = login, email = "", profile = {} } = person;
  const { id } = store.run(
    `INSERT INTO people (uin, login, email, password, name, sex, lead, profile, words, change_id, picture, picture_sum,
      state, presence, list_index, denied, blocked) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0, ?, 10, ?, 0)`,
    person.uin ?? null,
    login,
    email,
    person.password === undefined ? null : protect(person.password),
    name,
    person.sex ?? 0,
    person.lead ? 1 : 0,
    JSON.stringify({ Birthday: "01.01.1900", ...profile }),
    searchWords(login, name, email, profile),
    store.next("change id"),
    person.picture ?? null,
    person.picture ? crc32(person.picture) : 0,
    person.presence ?? CMD.userStates.offline,
    (person.denied ?? []).join(","),
  );
  return id;
}

export function personOf(store: Store, uin: number): Person | undefined {
  return store.row<Person>(`SELECT ${COLUMNS} FROM people WHERE uin = ?`, uin);
}

/** The person that a login names by number, login name or e-mail address. */
export function findPerson(store: Store, by: { uin?: number; login?: string; email?: string }): Person | undefined {
  if (by.uin && by.uin > 0) return personOf(store, by.uin);
  if (by.login) return store.row<Person>(`SELECT ${COLUMNS} FROM people WHERE login = ?`, by.login);
  return by.email ? store.row<Person>(`SELECT ${COLUMNS} FROM people WHERE email = ?`, by.email) : undefined;
}

/** People whose name, login, address, department or number holds every word of the text. */
export function searchPeople(store: Store, text: string, limit: number): Person[] {
  const words = text.toLowerCase().split(/\s+/).filter(Boolean).slice(0, 10);
  if (!words.length) return [];
  const holds = words.map(() => "instr(uin || ' ' || words, ?) > 0").join(" AND ");
  return store.rows<Person>(
    `SELECT ${COLUMNS} FROM people WHERE ${holds} ORDER BY uin LIMIT ?`,
    ...words,
    limit > 0 ? limit : -1,
  );
}

/** The database compares only Latin letters without their case, so the words are kept in small letters. */
function searchWords(login: string, name: string, email: string, profile: Record<string, string>): string {
  return [name, login, email, profile.WorkDept, profile.WorkPosition].join(" ").toLowerCase();
}

/** Changes a person's record; everybody who holds an older one will ask for it. */
export function changePerson(
  store: Store,
  person: Pick<Person, "uin" | "login" | "name" | "email" | "sex">,
  profile: Record<string, string>,
): void {
  store.run(
    "UPDATE people SET name = ?, email = ?, sex = ?, profile = ?, words = ?, change_id = ? WHERE uin = ?",
    person.name,
    person.email,
    person.sex,
    JSON.stringify(profile),
    searchWords(person.login, person.name, person.email, profile),
    store.next("change id"),
    person.uin,
  );
}

export function changePicture(store: Store, uin: number, picture: Buffer | null): void {
  const sql = "UPDATE people SET picture = ?, picture_sum = ?, change_id = ? WHERE uin = ?";
  store.run(sql, picture, picture ? crc32(picture) : 0, store.next("change id"), uin);
}

/** The picture as clients take it: base64 of a JPEG. */
export function pictureOf(store: Store, uin: number): string {
  const row = store.row<{ picture: Uint8Array | null }>("SELECT picture FROM people WHERE uin = ?", uin);
  return row?.picture ? Buffer.from(row.picture).toString("base64") : "";
}

/** A person as the directory of every client holds them. */
export interface DirectoryRecord {
  UIN: number;
  ChangeID: number;
  DisplayName?: string;
  Nick?: string;
  Avatar?: number;
  Sex?: number;
  TeamLead?: boolean;
}

const DIRECTORY = `uin AS UIN, change_id AS ChangeID, name AS DisplayName, login AS Nick, picture_sum AS Avatar,
  sex AS Sex, lead AS TeamLead`;

/** Everybody who changed after the given change id. */
export function changedPeople(store: Store, after: number): DirectoryRecord[] {
  const sql = `SELECT ${DIRECTORY} FROM people WHERE change_id > ? ORDER BY change_id`;
  const people = store.rows<DirectoryRecord>(sql, after);
  for (const person of people) person.TeamLead = Boolean(person.TeamLead);
  return people;
}

/** One person's record; a number that nobody has is told as a deleted user. */
export function directoryRecord(store: Store, uin: number): DirectoryRecord {
  const person = store.row<DirectoryRecord>(`SELECT ${DIRECTORY} FROM people WHERE uin = ?`, uin);
  return person ? { ...person, TeamLead: Boolean(person.TeamLead) } : { UIN: uin, ChangeID: -1 };
}

export function hasRight(person: Person, right: number): boolean {
  return !person.denied.split(",").includes(String(right));
}

/** The highest change id: a client whose directory is that far needs nothing. */
export function lastChange(store: Store): number {
  return store.row<{ top: number | null }>("SELECT max(change_id) AS top FROM people")?.top ?? 0;
}

/**
 * Raises the version of a person's list of dialogs. A client takes its own copy of the list while the version is the
 * same, and counts up by one itself: so the step is longer.
 */
export function touchDialogList(store: Store, uin: number): number {
  const sql = "UPDATE people SET list_index = list_index + 2 WHERE uin = ? RETURNING list_index";
  return store.row<{ list_index: number }>(sql, uin)?.list_index ?? 0;
}

export function loginFits(store: Store, uin: number, password: string): boolean {
  const kept = store.row<{ password: string | null }>("SELECT password FROM people WHERE uin = ?", uin)?.password;
  return typeof kept === "string" && passwordFits(kept, password);
}

export function setPassword(store: Store, uin: number, password: string): void {
  store.run("UPDATE people SET password = ? WHERE uin = ?", protect(password), uin);
}
