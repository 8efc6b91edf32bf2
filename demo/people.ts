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
  /** Other fields of the profile, as JSON. */
  profile: string;
  change_id: number;
  /** Checksum of the picture, or 0. */
  picture_sum: number;
  /** The state that the person has chosen. It applies while one of their clients is connected. */
  state: number;
  /** The state that others see while no client is connected: offline, except for simulated people. */
  presence: number;
  list_index: number;
  /** Numbers of the rights that the person lacks, separated by commas. */
  denied: string;
  blocked: number;
}

export interface NewPerson {
  login: string;
  /** If undefined, a login is impossible. If empty, any password is accepted. */
  password?: string;
  uin?: number;
  name?: string;
  email?: string;
  sex?: number;
  lead?: boolean;
  /** Other fields of the profile, by their names in the protocol. `WorkDept` determines the contact tree. */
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

/** Finds a person by number, login name or email address. */
export function findPerson(store: Store, by: { uin?: number; login?: string; email?: string }): Person | undefined {
  if (by.uin && by.uin > 0) return personOf(store, by.uin);
  if (by.login) return store.row<Person>(`SELECT ${COLUMNS} FROM people WHERE login = ?`, by.login);
  return by.email ? store.row<Person>(`SELECT ${COLUMNS} FROM people WHERE email = ?`, by.email) : undefined;
}

/** Returns the people whose name, login, address, department, position or number contains every word of the text. */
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

/** Returns the text to search in. It is in lower case, as the database only ignores the case of Latin letters. */
function searchWords(login: string, name: string, email: string, profile: Record<string, string>): string {
  return [name, login, email, profile.WorkDept, profile.WorkPosition].join(" ").toLowerCase();
}

/** Changes a person's record. Clients that have an older one will request it. */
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

/** Returns the picture as clients expect it: a JPEG in base64. */
export function pictureOf(store: Store, uin: number): string {
  const row = store.row<{ picture: Uint8Array | null }>("SELECT picture FROM people WHERE uin = ?", uin);
  return row?.picture ? Buffer.from(row.picture).toString("base64") : "";
}

/** A person as stored in the directory of each client. */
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

/** Returns everyone whose record has changed after the given change ID. */
export function changedPeople(store: Store, after: number): DirectoryRecord[] {
  const sql = `SELECT ${DIRECTORY} FROM people WHERE change_id > ? ORDER BY change_id`;
  const people = store.rows<DirectoryRecord>(sql, after);
  for (const person of people) person.TeamLead = Boolean(person.TeamLead);
  return people;
}

/** Returns a person's record. An unknown number is reported as a deleted user. */
export function directoryRecord(store: Store, uin: number): DirectoryRecord {
  const person = store.row<DirectoryRecord>(`SELECT ${DIRECTORY} FROM people WHERE uin = ?`, uin);
  return person ? { ...person, TeamLead: Boolean(person.TeamLead) } : { UIN: uin, ChangeID: -1 };
}

export function hasRight(person: Person, right: number): boolean {
  return !person.denied.split(",").includes(String(right));
}

/** Returns the highest change ID. A client whose directory has it is up to date. */
export function lastChange(store: Store): number {
  return store.row<{ top: number | null }>("SELECT max(change_id) AS top FROM people")?.top ?? 0;
}

/**
 * Raises the version of a person's list of dialogs. Clients use their cached list while the version is the same, and
 * may raise it by 1 themselves. So the server raises it by 2.
 */
export function touchDialogList(store: Store, uin: number): number {
  const sql = "UPDATE people SET list_index = list_index + 2 WHERE uin = ? RETURNING list_index";
  return store.row<{ list_index: number }>(sql, uin)?.list_index ?? 0;
}

export function loginFits(store: Store, uin: number, password: string): boolean {
  const stored = store.row<{ password: string | null }>("SELECT password FROM people WHERE uin = ?", uin)?.password;
  return typeof stored === "string" && passwordFits(stored, password);
}

export function setPassword(store: Store, uin: number, password: string): void {
  store.run("UPDATE people SET password = ? WHERE uin = ?", protect(password), uin);
}
