import { randomBytes, scryptSync, timingSafeEqual } from "node:crypto";
import { crc32 } from "node:zlib";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import type { Store } from "./store.ts";

/** A row of the directory. */
export interface Person {
  uin: number;
  login: string;
  email: string;
  name: string;
  sex: number;
  lead: number;
  profile: string;
  change_id: number;
  picture_sum: number;
  /** What the person chose last; it holds while a client of theirs is connected. */
  state: number;
  /** What others see while no client is connected: offline, unless the organisation is a play. */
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
  /** Further members of the profile record, by their names on the wire. */
  profile?: Record<string, string>;
  picture?: Buffer;
  presence?: number;
  denied?: number[];
}

const COLUMNS = `uin, login, email, name, sex, lead, profile, change_id, picture_sum, state, presence, list_index,
  denied, blocked`;

export function addPerson(store: Store, person: NewPerson): number {
  const { id } = store.run(
    `INSERT INTO people (uin, login, email, password, name, sex, lead, profile, change_id, picture, picture_sum, state,
      presence, list_index, denied, blocked) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0, ?, 10, ?, 0)`,
    person.uin ?? null,
    person.login,
    person.email ?? "",
    person.password === undefined ? null : protect(person.password),
    person.name ?? person.login,
    person.sex ?? 0,
    person.lead ? 1 : 0,
    JSON.stringify(person.profile ?? {}),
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

/** The highest change id: a client whose directory is that far needs nothing. */
export function lastChange(store: Store): number {
  return store.row<{ top: number | null }>("SELECT max(change_id) AS top FROM people")?.top ?? 0;
}

export function passwordFits(store: Store, uin: number, password: string): boolean {
  const kept = store.row<{ password: string | null }>("SELECT password FROM people WHERE uin = ?", uin)?.password;
  if (kept === undefined || kept === null) return false;
  if (kept === "") return true;
  const [salt = "", hash = ""] = kept.split(":");
  return timingSafeEqual(derive(password, salt), Buffer.from(hash, "hex"));
}

export function setPassword(store: Store, uin: number, password: string): void {
  store.run("UPDATE people SET password = ? WHERE uin = ?", protect(password), uin);
}

function protect(password: string): string {
  if (!password) return "";
  const salt = randomBytes(16).toString("hex");
  return `${salt}:${derive(password, salt).toString("hex")}`;
}

const derive = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 4096 });
