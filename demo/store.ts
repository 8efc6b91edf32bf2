import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";

/**
 * All persistent data. Times are milliseconds since 1970. Private dialogs and conferences are rows of `dialogs`, with
 * their people in `members`. Only private dialogs also have their two people in `low` and `high`.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS facts (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS people (
    uin INTEGER PRIMARY KEY, login TEXT NOT NULL UNIQUE COLLATE NOCASE, email TEXT NOT NULL COLLATE NOCASE,
    password TEXT, name TEXT NOT NULL, sex INTEGER NOT NULL, lead INTEGER NOT NULL, profile TEXT NOT NULL,
    words TEXT NOT NULL, change_id INTEGER NOT NULL, picture BLOB, picture_sum INTEGER NOT NULL, state INTEGER NOT NULL,
    presence INTEGER NOT NULL, list_index INTEGER NOT NULL, denied TEXT NOT NULL, blocked INTEGER NOT NULL);
  CREATE INDEX IF NOT EXISTS people_by_change ON people (change_id);
  CREATE TABLE IF NOT EXISTS tokens (
    hash TEXT PRIMARY KEY, uin INTEGER NOT NULL, place TEXT NOT NULL, reusable INTEGER NOT NULL,
    expires INTEGER NOT NULL, address TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS dialogs (
    id INTEGER PRIMARY KEY, low INTEGER, high INTEGER, name TEXT NOT NULL DEFAULT '', topic TEXT NOT NULL DEFAULT '',
    password TEXT NOT NULL DEFAULT '', kind INTEGER NOT NULL DEFAULT 0, owner INTEGER NOT NULL DEFAULT 0,
    last INTEGER NOT NULL DEFAULT 0, UNIQUE (low, high));
  CREATE TABLE IF NOT EXISTS members (
    dialog INTEGER NOT NULL, uin INTEGER NOT NULL, got INTEGER NOT NULL DEFAULT 0, read INTEGER NOT NULL DEFAULT 0,
    listed INTEGER NOT NULL DEFAULT 1, PRIMARY KEY (dialog, uin)) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS members_by_person ON members (uin);
  CREATE TABLE IF NOT EXISTS messages (
    dialog INTEGER NOT NULL, idx INTEGER NOT NULL, author INTEGER NOT NULL, type INTEGER NOT NULL, text TEXT NOT NULL,
    mod INTEGER NOT NULL DEFAULT 0, time INTEGER NOT NULL, reactions TEXT,
    PRIMARY KEY (dialog, idx)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS contacts (
    id INTEGER PRIMARY KEY, owner INTEGER NOT NULL, parent INTEGER NOT NULL, uin INTEGER, name TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS contacts_by_owner ON contacts (owner);
  CREATE TABLE IF NOT EXISTS ignores (
    owner INTEGER NOT NULL, uin INTEGER NOT NULL, kinds TEXT NOT NULL, PRIMARY KEY (owner, uin)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS follows (
    owner INTEGER NOT NULL, uin INTEGER NOT NULL, PRIMARY KEY (uin, owner)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS templates (owner INTEGER PRIMARY KEY, texts TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS positions (
    uin INTEGER NOT NULL, time INTEGER NOT NULL, latitude REAL NOT NULL, longitude REAL NOT NULL,
    application TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS board (
    id INTEGER PRIMARY KEY, uin INTEGER NOT NULL, text TEXT NOT NULL, sticky INTEGER NOT NULL, time INTEGER NOT NULL,
    expires INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS broadcasts (
    id INTEGER PRIMARY KEY, uin INTEGER NOT NULL, people TEXT NOT NULL, type INTEGER NOT NULL, text TEXT NOT NULL,
    files TEXT NOT NULL, notify INTEGER NOT NULL, time INTEGER NOT NULL, expires INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS receivers (
    broadcast INTEGER NOT NULL, uin INTEGER NOT NULL, read INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (broadcast, uin)) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS files (
    hash TEXT PRIMARY KEY, name TEXT NOT NULL, size INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS shelves (
    owner INTEGER NOT NULL, path TEXT NOT NULL, hash TEXT NOT NULL, time INTEGER NOT NULL,
    PRIMARY KEY (owner, path)) WITHOUT ROWID;
`;

/** The server's database, in a file or in memory. */
export class Store {
  private readonly database: DatabaseSync;
  private readonly statements = new Map<string, StatementSync>();

  constructor(file = ":memory:") {
    this.database = new DatabaseSync(file);
    this.database.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
    this.database.exec(SCHEMA);
  }

  rows<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.prepare(sql).all(...values) as Row[];
  }

  row<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.prepare(sql).get(...values) as Row | undefined;
  }

  /** Runs a statement. Returns the number of changed rows, and the ID of an added one. */
  run(sql: string, ...values: SQLInputValue[]): { changes: number; id: number } {
    const { changes, lastInsertRowid } = this.prepare(sql).run(...values);
    return { changes: Number(changes), id: Number(lastInsertRowid) };
  }

  /** Runs `work` in a transaction. */
  together<Result>(work: () => Result): Result {
    if (this.database.isTransaction) return work();
    this.database.exec("BEGIN");
    try {
      const result = work();
      this.database.exec("COMMIT");
      return result;
    } catch (error) {
      this.database.exec("ROLLBACK");
      throw error;
    }
  }

  /** Returns a permanent value of the server, and creates it on first use. */
  fact(name: string, make: () => string): string {
    const known = this.row<{ value: string }>("SELECT value FROM facts WHERE name = ?", name);
    if (known) return known.value;
    const value = make();
    this.run("INSERT INTO facts VALUES (?, ?)", name, value);
    return value;
  }

  /** Returns the next value of a persistent counter. */
  next(name: string): number {
    const sql = `INSERT INTO facts VALUES (?, 1) ON CONFLICT (name) DO UPDATE SET value = value + 1 RETURNING value`;
    return Number(this.row<{ value: string }>(sql, name)?.value);
  }

  close(): void {
    this.database.close();
  }

  private prepare(sql: string): StatementSync {
    let statement = this.statements.get(sql);
    if (!statement) {
      statement = this.database.prepare(sql);
      this.statements.set(sql, statement);
    }
    return statement;
  }
}
