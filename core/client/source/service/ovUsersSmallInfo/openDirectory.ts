import type { LocalDb } from "../localDb.ts";
import type { UserRow } from "../localTables.ts";

/** A login does not wait longer for its cache. */
const patience = 5000;

/**
 * Opens the database of a server and reads its users. One that can't be read, or comes from a later client, is made
 * anew: the server still has everything.
 */
export async function openDirectory(db: LocalDb, name: string): Promise<UserRow[]> {
  const late = () => db.abandon(new Error(`The local database "${name}" gave no answer within ${patience} ms.`));
  const timer = setTimeout(late, patience);
  const read = async () => {
    console.log((await db.open(name)) ? "db created" : "db opened");
    return db.all("Users");
  };
  try {
    return await read().catch(async (error) => {
      console.error(`_initDB: initDb failed: ${error.message}`);
      console.warn(`_initDB: dropping DB "${name}" and retrying once`);
      await db.drop();
      return read();
    });
  } finally {
    clearTimeout(timer);
  }
}
