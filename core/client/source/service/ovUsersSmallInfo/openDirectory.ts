import type { LocalDb } from "../localDb.ts";
import type { UserRow } from "../localTables.ts";

/** A login doesn't wait longer for the local database. */
const timeoutMs = 5000;

/**
 * Opens the database of a server and reads its users. A database that is unreadable, or was written by a later version,
 * is created again: the server still has all data.
 */
export async function openDirectory(db: LocalDb, name: string): Promise<UserRow[]> {
  const onTimeout = () => db.abandon(new Error(`The local database "${name}" gave no answer within ${timeoutMs} ms.`));
  const timer = setTimeout(onTimeout, timeoutMs);
  const read = async () => {
    // Requested together: the page is busy drawing the chat window, and would delay a second request.
    const [isNew, users] = await Promise.all([db.open(name), db.all("Users")]);
    console.log(isNew ? "db created" : "db opened");
    return users;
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
