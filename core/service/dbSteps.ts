import { homedir } from "node:os";
import { HOME_DIR } from "./records.ts";

/** An SQL statement, one with parameters, or a column that is added if the table lacks it. */
export type StepPart = string | [sql: string, ...params: string[]] | { table: string; column: string };

/**
 * Migrations of the profile's database, by the version that each one produces. A migration runs in a transaction, which
 * also sets the version. Each part must also work on a database that an earlier client has left half migrated. Released
 * migrations never change: add a new version instead.
 */
export const updateVersion: Record<number, StepPart[]> = {
  2: [
    "CREATE TABLE IF NOT EXISTS user_storage (srv INT, uin INT, name VARCHAR, value VARCHAR)",
    "CREATE INDEX IF NOT EXISTS uin ON user_storage (uin)",
    "CREATE INDEX IF NOT EXISTS name ON user_storage (name)",
  ],
  3: [],
  4: [
    "CREATE TABLE IF NOT EXISTS statistics (servid INTEGER, uin INTEGER, stat VARCHAR)",
    "CREATE INDEX IF NOT EXISTS id ON statistics (servid, uin)",
  ],
  5: [
    "DROP INDEX IF EXISTS uin",
    "DROP INDEX IF EXISTS name",
    "CREATE INDEX uin ON user_storage (uin)",
    "CREATE INDEX name ON user_storage (name)",
  ],
  6: [{ table: "system", column: "hardware_id VARCHAR" }],
  7: [
    { table: "system", column: "download_folder VARCHAR" },
    ["UPDATE system SET download_folder = ?", homedir() + HOME_DIR],
    `CREATE TABLE IF NOT EXISTS files (uin_owner INTEGER NOT NULL, hash VARCHAR NOT NULL, sTimeStamp VARCHAR NOT NULL,
       FullPathWithName VARCHAR NOT NULL, serv_id INTEGER NOT NULL)`,
    "CREATE INDEX IF NOT EXISTS filesuinservidhashtimestamp ON files (uin_owner, serv_id, hash, sTimeStamp)",
    "CREATE INDEX IF NOT EXISTS filesuinservidhash ON files (uin_owner, serv_id, hash)",
    `CREATE TABLE IF NOT EXISTS users_path (uin_owner INTEGER NOT NULL, serv_id INTEGER NOT NULL, uin INTEGER NOT NULL,
       path VARCHAR NOT NULL)`,
    "CREATE INDEX IF NOT EXISTS userspathuinowneruinservid ON users_path (uin_owner, serv_id, uin)",
  ],
  8: [
    `CREATE TABLE IF NOT EXISTS dialogs_history (serv_id INTEGER NOT NULL, uin_owner INTEGER NOT NULL,
       history VARCHAR NOT NULL)`,
    "CREATE INDEX IF NOT EXISTS idx_dialogs_history ON dialogs_history (serv_id, uin_owner)",
    { table: "system", column: "nick VARCHAR" },
  ],
  9: [{ table: "ovservers", column: "secure INTEGER" }, "UPDATE ovservers SET secure = 0"],
  10: [{ table: "system", column: "client_settings VARCHAR" }, "UPDATE system SET client_settings = '{}'"],
  11: [
    "ALTER TABLE system RENAME TO temp_system",
    `CREATE TABLE system (verdb INTEGER NOT NULL, dtstart DATETIME, statcrc32 INTEGER DEFAULT 0, pwd VARCHAR,
       autoconnect BOOLEAN, srvpwd VARCHAR, uin VARCHAR, hardware_id VARCHAR, download_folder VARCHAR,
       client_settings VARCHAR, nick VARCHAR)`,
    `INSERT INTO system
       SELECT verdb, dtstart, statcrc32, pwd, autoconnect, srvpwd, uin, hardware_id, download_folder, mydata, ''
       FROM temp_system`,
    "DROP TABLE temp_system",
  ],
  12: [{ table: "system", column: "settings_crc32 VARCHAR" }],
  13: [],
  14: [
    `CREATE TABLE IF NOT EXISTS users_profile (serv_id INT NOT NULL, uin INT NOT NULL, change_id INT64 NOT NULL,
       profile VARCHAR)`,
  ],
  // Cached lists in a format that the page no longer reads.
  15: ["DELETE FROM user_storage WHERE name IN ('dialog_list-', 'smallusersinfo-')", "DELETE FROM users_profile"],
  16: [
    `CREATE TABLE IF NOT EXISTS reconnect_token (serv_id VARCHAR NOT NULL, uin INT NOT NULL, token VARCHAR,
       expired VARCHAR, enc VARCHAR)`,
    "CREATE UNIQUE INDEX IF NOT EXISTS reconnect_token_pair ON reconnect_token (serv_id, uin)",
  ],
};
