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
    // Both at once: the page draws the chat window meanwhile, and would be late to ask for the users.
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
