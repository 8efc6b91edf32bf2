import { accessSync, constants, existsSync } from "node:fs";
import { dirname } from "node:path";
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import type { ClientSettings } from "../client/modules/cmd/channelRecords.ts";
import { immediately, log, logLevel, messageOf, reason } from "./quorlConsole.ts";

const sqlite = process.getBuiltinModule("node:sqlite");
if (!sqlite) {
  immediately(`DbWork init: this runtime (${process.version}) comes without SQLite`);
  process.exit(800);
}

let path = "";
let connection: DatabaseSync | undefined;
/**
 * Set after an I/O error, for example when a file server has dropped its locks during a long sleep. The next statement
 * then reopens the database.
 */
let needsReopen = false;

/** Sets the path of the profile's database. Throws if the file is missing: it is created with the profile, not here. */
function Init(databasePath: string): void {
  if (!existsSync(databasePath)) throw new Error(`Can't find path: ${databasePath}`);
  path = databasePath;
}

/** Opens the database and locks it for this process. Throws an error with advice for the user if that fails. */
function connect(): void {
  if (!connection) open(2000);
}

/** `timeout` is how long to wait for a client that is still quitting, in milliseconds. */
function open(timeout: number): void {
  let opened: DatabaseSync | undefined;
  try {
    // SQLite also opens a read-only file, and every write would fail later.
    for (const target of [dirname(path), path]) accessSync(target, constants.W_OK);
    opened = new sqlite.DatabaseSync(path, { timeout });
    opened.exec(`
      PRAGMA temp_store = MEMORY; PRAGMA locking_mode = EXCLUSIVE; PRAGMA synchronous = NORMAL;
      PRAGMA page_size = 4096; PRAGMA cache_size = 2000; PRAGMA journal_mode = TRUNCATE;
      BEGIN EXCLUSIVE; COMMIT; SELECT verdb FROM system`);
  } catch (failure) {
    opened?.close();
    const advice = adviceFor[kindOf(failure)] ?? "";
    throw new Error(`The profile database "${path}" can't be opened: ${messageOf(failure)}. ${advice}`, {
      cause: failure,
    });
  }
  connection = opened;
  needsReopen = false;
}

/** Returns SQLite's primary error code, or the system's error code if there is none. */
function kindOf(failure: unknown): number | string {
  const { errcode, code = "" } = failure as NodeJS.ErrnoException & { errcode?: number };
  return errcode === undefined ? code : errcode & 255;
}

const busyCode = 5;
const ioErrorCode = 10;
const damaged = "Put back a copy of the file, or move it away to start with an empty profile.";
const locked = "Allow this user to write there.";
const adviceFor: Partial<Record<number | string, string>> = {
  [busyCode]: "Another program is using it, such as Orvane on another computer: close that program and start again.",
  1: damaged, // no such table
  11: damaged, // corrupt
  26: damaged, // not a database
  EACCES: locked,
  EPERM: locked,
  EROFS: locked,
};

/** Whether `connect` failed because another process has the database open. */
export const isDatabaseInUse = (failure: unknown): boolean =>
  failure instanceof Error && kindOf(failure.cause ?? {}) === busyCode;

function close(): void {
  const closing = connection;
  connection = undefined;
  needsReopen = false;
  try {
    closing?.close();
  } catch (failure) {
    immediately(messageOf(failure));
  }
}

export type Bindable = string | number | boolean | null | undefined;

/** A failed SQL statement. The message is for the log; users are shown the cause. */
export class StatementError extends Error {}

/** Runs one SQL statement and returns its rows. With `secret`, neither parameters nor rows are logged. */
export function run<Row extends object>(sql: string, params: readonly Bindable[] = [], secret = false): Row[] {
  const logEntry = (): string =>
    `Runned SQL: ${oneLine(sql)} > with params: ${secret ? `<${params.length} hidden>` : params.join(" | ")}`;
  try {
    if (needsReopen) open(0);
    if (!connection) throw new Error("The profile database is not open");
    const rows = connection.prepare(sql).all(...params.map(toSqlValue)) as Row[];
    log(logEntry, logLevel.L_Extended);
    if (!secret) log(() => `Result: ${JSON.stringify({ ROWS: rows })}`, logLevel.L_Extended);
    return rows;
  } catch (failure) {
    immediately(`${logEntry()}\n${secret ? messageOf(failure) : reason(failure)}`);
    if (kindOf(failure) === ioErrorCode) {
      close();
      needsReopen = true;
    }
    throw new StatementError(`(DBWork) Error occured at sql: ${oneLine(sql)}`, { cause: failure });
  }
}

const oneLine = (sql: string): string => sql.replace(/\s+/g, " ").trim();

/**
 * SQLite binds JavaScript numbers as floats, and a text column would then store "12.0". A BigInt is bound as an
 * integer.
 */
function toSqlValue(value: Bindable): SQLInputValue {
  if (typeof value === "boolean") return value ? 1 : 0;
  return Number.isSafeInteger(value) ? BigInt(value as number) : (value ?? null);
}

/** Runs `work` in a transaction, or in the current one if there is one. Rolls back if it throws. */
export function atomic<Result>(work: () => Result): Result {
  if (connection?.isTransaction) return work();
  run("BEGIN IMMEDIATE");
  try {
    const result = work();
    run("COMMIT");
    return result;
  } catch (failure) {
    // After some errors, such as a full disk, SQLite has already rolled back.
    if (connection?.isTransaction) run("ROLLBACK");
    throw failure;
  }
}

/** Creates the accessors of a table with one row for each key. */
function keyedTable<Key extends Bindable[], Row extends { [Column in keyof Row]: Bindable }>(
  table: string,
  keyColumns: { [Index in keyof Key]: string },
  valueColumns: (keyof Row & string)[],
  secret = false,
) {
  const where = `WHERE ${(keyColumns as string[]).map((column) => `${column} = ?`).join(" AND ")}`;
  const columns = [...(keyColumns as string[]), ...valueColumns];
  const insert = `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`;
  const update = `UPDATE ${table} SET ${valueColumns.map((column) => `${column} = ?`).join(", ")} ${where} RETURNING rowid`;
  return {
    // Earlier versions could store several rows for a key. The newest one counts; `set` updates them all.
    get: (...key: Key): Row | undefined =>
      run<Row>(`SELECT ${valueColumns.join(", ")} FROM ${table} ${where} ORDER BY rowid DESC LIMIT 1`, key, secret)[0],
    // Updates in place, so that SQLite only writes the pages that differ, even for a long value.
    set: (key: Key, row: Row): void =>
      atomic(() => {
        const values = valueColumns.map((column) => row[column]);
        if (!run(update, [...values, ...key], secret).length) run(insert, [...key, ...values], secret);
      }),
    remove: (...key: Key): void => void run(`DELETE FROM ${table} ${where}`, key),
  };
}

type Id = number | string | null | undefined;

/** The folder last used for files from a user. */
const userPath = keyedTable<[srv: Id, uinOwner: Id, peer: Id], { path: string }>(
  "users_path",
  ["serv_id", "uin_owner", "uin"],
  ["path"],
);

/** A saved server. Its `rowid` is the server's ID in every other table except `reconnect_token`. */
export interface SavedServer {
  rowid: number;
  IP: string;
  port: number | string;
  name: string | null;
  description: string | null;
  pwd: string | null;
  alternate_ip: string | null;
  alternate_port: number | string | null;
  secure: number | null;
}
export type SavedServerValues = { [Column in keyof Omit<SavedServer, "rowid">]: Bindable };

const serverColumns = [
  "IP",
  "port",
  "name",
  "description",
  "pwd",
  "alternate_ip",
  "alternate_port",
  "secure",
] as const satisfies (keyof SavedServerValues)[];

/** The next free ID, above every ID in any table: data of a deleted server must not be assigned to a new one. */
const newServerId = `
  SELECT 1 + max(id) AS id FROM (
    SELECT 0 AS id
    UNION ALL SELECT max(rowid) FROM ovservers
    UNION ALL SELECT max(srv) FROM user_storage
    UNION ALL SELECT max(servid) FROM statistics
    UNION ALL SELECT max(serv_id) FROM files
    UNION ALL SELECT max(serv_id) FROM users_path
    UNION ALL SELECT max(serv_id) FROM dialogs_history
    UNION ALL SELECT max(serv_id) FROM users_profile
    UNION ALL SELECT CAST(json_extract(client_settings, '$.ServID') AS INTEGER) FROM system
      WHERE json_valid(client_settings))`;

const servers = {
  getList: () => run<SavedServer>("SELECT rowid, * FROM ovservers", [], true),

  /** Whether a row other than `except` has this address. */
  serverExists: (ip: string, port: Id, except?: Id): boolean =>
    run("SELECT rowid FROM ovservers WHERE IP = ? AND port = ? AND rowid IS NOT ?", [ip, port, except]).length > 0,

  /** Returns the ID of the new row. */
  addServer: (server: SavedServerValues): number =>
    atomic(() => {
      const id = run<{ id: number }>(newServerId)[0]!.id;
      run(
        `INSERT INTO ovservers (rowid, ${serverColumns.join(", ")}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [id, ...serverColumns.map((column) => server[column])],
        true,
      );
      return id;
    }),

  saveServer: (id: Id, server: SavedServerValues): void =>
    void run(
      `UPDATE ovservers SET ${serverColumns.map((column) => `${column} = ?`).join(", ")} WHERE rowid = ?`,
      [...serverColumns.map((column) => server[column]), id],
      true,
    ),

  delServer: (id: Id): void => void run("DELETE FROM ovservers WHERE rowid = ?", [id]),
};

export interface TokenRow {
  serv_id: string;
  uin: number;
  token: string;
  /** The server's time in UTC, "dd.mm.yyyy.hh.nn.ss". */
  expired: string;
  enc: string;
}

const tokenPair = keyedTable<[serverIdentity: Id, uin: Id], Pick<TokenRow, "token" | "expired" | "enc">>(
  "reconnect_token",
  ["serv_id", "uin"],
  ["token", "expired", "enc"],
  true,
);
const reconnectToken = {
  /** Returns the tokens of all servers and users. */
  get: () => run<TokenRow>("SELECT serv_id, uin, token, expired, enc FROM reconnect_token", [], true),
  set: tokenPair.set,
  drop: tokenPair.remove,
  dropAll: (): void => void run("DELETE FROM reconnect_token"),
  dropOther: (serverIdentity: Id, uin: Id): void =>
    void run("DELETE FROM reconnect_token WHERE NOT (serv_id IS ? AND uin IS ?)", [serverIdentity, uin]),
};

export type SystemRow = Omit<ClientSettings, "client_settings" | "ClientVersion" | "webPath"> & {
  pwd: string | null;
  srvpwd: string | null;
  client_settings: string | null;
};

const systemValue = <Value extends Bindable>(column: keyof SystemRow, secret = false) => ({
  get: () => run<Record<string, Value>>(`SELECT ${column} FROM system`, [], secret)[0]?.[column],
  set: (value: Value): void => void run(`UPDATE system SET ${column} = ?`, [value], secret),
});

const system = {
  hardwareID: systemValue<string | null>("hardware_id"),
  downloadFolder: systemValue<string | null>("download_folder"),
  getAllSettings: () => run<SystemRow>("SELECT * FROM system", [], true)[0],
  /** Secret, because the settings contain passwords, such as that of the proxy. */
  setClientSettings: systemValue<string>("client_settings", true).set,
  setSettingsCRC32: systemValue<Id>("settings_crc32").set,

  saveAutoconnect: (remember: Bindable, uin: Id, nick: Bindable): void =>
    void run("UPDATE system SET autoconnect = ?, uin = ?, nick = ?", [remember, uin, nick]),

  /** Stores the encrypted passwords, unless there is a token for this server and user, which replaces them. */
  savePwd: (pwd: string, srvpwd: string, serverIdentity: Id, uin: Id): void =>
    void run(
      `UPDATE system SET pwd = ?, srvpwd = ?
         WHERE NOT EXISTS (SELECT 1 FROM reconnect_token WHERE serv_id = ? AND uin = ?)`,
      [pwd, srvpwd, serverIdentity, uin],
      true,
    ),

  clearPwd: (): void => void run("UPDATE system SET pwd = '', srvpwd = ''"),

  loadPrvPwd: () =>
    run<Pick<SystemRow, "pwd" | "autoconnect" | "srvpwd" | "uin" | "nick">>(
      "SELECT pwd, autoconnect, srvpwd, uin, nick FROM system",
      [],
      true,
    )[0],
};

/**
 * The profile's database, with one connection for the whole host. Statements run synchronously, so no other handler can
 * change anything between a read and the following write. A failed statement is logged and throws.
 */
export const DbWork = {
  Init,
  connect,
  close,
  do: {
    servers,
    system,
    reconnectToken,
    /** Named values of the page as JSON text, including tokens. -1 stands for "no server" and "no user". */
    userStorage: keyedTable<[srv: Id, uin: Id, name: string], { value: string }>(
      "user_storage",
      ["srv", "uin", "name"],
      ["value"],
      true,
    ),
    profiles: keyedTable<[srv: Id, uin: Id], { change_id: Id; profile: string }>(
      "users_profile",
      ["serv_id", "uin"],
      ["change_id", "profile"],
    ),
    statistics: keyedTable<[srv: Id, uin: Id], { stat: string }>("statistics", ["servid", "uin"], ["stat"]),
    dialogsHistory: keyedTable<[srv: Id, uinOwner: Id], { history: string }>(
      "dialogs_history",
      ["serv_id", "uin_owner"],
      ["history"],
    ),
    userPath: {
      ...userPath,
      /** Ignores a failed write, which is already logged: the files can be received anyway. */
      set(...row: Parameters<typeof userPath.set>): void {
        try {
          userPath.set(...row);
        } catch {}
      },
      /**
       * Deletes the default folders of users, which are named "UIN - NAME" below `folder`. Folders that the user has
       * chosen stay.
       */
      forgetDefaultFolders: (folder: string): void =>
        void run("DELETE FROM users_path WHERE instr(replace(path, '\\', '/'), ? || uin || ' - ') = 1", [
          folder.replace(/\/*$/, "/"),
        ]),
    },
    /** Paths of received files, by their hash. */
    userFiles: {
      ...keyedTable<[srv: Id, uinOwner: Id, hash: string], { FullPathWithName: string; sTimeStamp: string }>(
        "files",
        ["serv_id", "uin_owner", "hash"],
        ["FullPathWithName", "sTimeStamp"],
      ),
      /** Called when another file is written to this path. */
      forgetPath: (path: string): void => void run("DELETE FROM files WHERE FullPathWithName = ?", [path]),
    },
  },
};
