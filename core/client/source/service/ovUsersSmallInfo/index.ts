import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { LocalDb } from "../localDb.ts";
import type { MembersRow } from "../localTables.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { deletedChange, KnownUsers, type NamedUser, rowOf } from "./knownUsers.ts";
import { readUsers } from "./lastUsers.ts";
import { userLookups } from "./lookups.ts";
import { openDirectory } from "./openDirectory.ts";

export type Numbers = number | number[];

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** The local database of the current server. Undefined before a login, or if it doesn't work. */
    dbConnect?: LocalDb | undefined;
  }
  interface PageEvents {
    /**
     * Opens the local database of a server and loads its users. `done` is called once, with the error if it could not
     * be opened.
     */
    initDB(serverId: number | string, done: (error?: unknown) => void): boolean;
    getUserSmallInfo(uin: number): NamedUser | undefined;
    /** Returns all known users by number. */
    getAllUsersInfo(): Record<string, UserRecord>;
    /** With `store`, the records are also written to the local database. */
    setAllUsersInfo(users: UserRecord[], store?: boolean): void;
    getMaxUserID(): number;
    setMaxUserID(changeId: number): void;
    /** Looks up users, asking the server for unknown ones. With `force` it asks for all of them. */
    getInfoByUserUINs(uins: Numbers, done: (users: NamedUser[]) => void, force?: boolean): void;
    /** Returns the checksums of the users' pictures: 0 without a picture, undefined for unknown users. */
    getUserAvatarCRC(uins: Numbers): (number | undefined)[];
    removeUsers(uins: Numbers): void;
    getConfUins(uid: number, done: (rows: MembersRow[]) => void): void;
    setConfUins(uid: number, crc32: number, uins: string): void;
  }
}

/** The user directory: the names and basic data of users by number. */
export function ovUsersSmallInfo(root: RootScope): void {
  const known = new KnownUsers();
  const lookups = userLookups(root, known);
  let db: LocalDb | undefined;
  /** The name of the database from which the known users were loaded. */
  let opened: string | undefined;
  let isOpening = false;
  // Prepared early, since a worker takes a while to start, especially while the chat window is being drawn after a
  // login.
  requestIdleCallback(() => {
    if (db) return;
    db = new LocalDb();
    db.prepare();
  });

  async function open(name: string): Promise<void> {
    // Another login may have started meanwhile, perhaps on another server.
    if (isOpening) db?.abandon(new Error("Another login has begun."));
    if (!db || db.failure) db = new LocalDb();
    const thisDb = db;
    root.dbConnect = undefined;
    // After a reconnect the names stay in use. The server sends everything again that has changed since the database
    // was written.
    if (name === opened) known.lastChange = 0;
    else known.clear();
    opened = name;
    isOpening = true;
    try {
      const users = await openDirectory(thisDb, name);
      for (const user of users) known.merge(user);
      console.log(`Users loaded: ${users.length}`);
      root.dbConnect = thisDb;
    } finally {
      if (db === thisDb) isOpening = false;
    }
  }

  function mergeUsers(users: UserRecord[], store = false): void {
    if (!Array.isArray(users)) return;
    for (const user of users) known.merge(user);
    if (store) storeUsers(users);
    lookups.settle(users);
  }

  function storeUsers(users: UserRecord[]): void {
    const rows = users.map((user) => rowOf(known.get(user.UIN) ?? user));
    root.dbConnect?.put("Users", rows).catch((error) => {
      // Without the database from now on: storing a later change would make the next login skip this one.
      console.error(`Users can't be stored, the local database rests until the next login: ${error.message}`);
      root.dbConnect = undefined;
    });
  }

  root.$on("initDB", (_event, [serverId, done]) => {
    open(String(serverId)).then(
      () => done(),
      async (error) => {
        console.error(`The user directory works without its local database: ${error.message}`);
        const users = await readUsers(root);
        // Another login may have started meanwhile.
        if (!isOpening) mergeUsers(users);
        done(error);
      },
    );
    return true;
  });
  // Called for every row of long lists, so it must be fast.
  root.$on("getUserSmallInfo", (_event, [uin]) => (uin === undefined ? undefined : known.read(uin)));
  root.$on("getAllUsersInfo", () => known.all());
  root.$on("setAllUsersInfo", (_event, [users, store]) => mergeUsers(users, store));
  root.$on("getMaxUserID", () => known.lastChange);
  root.$on("setMaxUserID", (_event, [change]) => known.advanceTo(change));
  root.$on("getInfoByUserUINs", (_event, [uins, done, force]) => lookups.find(numbersOf(uins), done, force));
  root.$on("getUserAvatarCRC", (_event, [uins]) => numbersOf(uins).map((uin) => known.get(uin)?.Avatar));
  root.$on("removeUsers", (_event, [uins]) => {
    const removed = numbersOf(uins).map((UIN) => ({ UIN, ChangeID: deletedChange }));
    if (!removed.length) return;
    mergeUsers(removed, true);
    root.dbConnect?.clear("ConfUINs").catch(logFailure);
  });
  root.$on("getConfUins", (_event, [uid, done]) => {
    if (!root.dbConnect) return done([]);
    root.dbConnect.find("ConfUINs", [uid]).then(done, (error) => {
      logFailure(error);
      done([]);
    });
  });
  root.$on("setConfUins", (_event, [uid, crc32, uins]) => {
    const row = { UID: uid, CRC32: crc32, UINS: uins };
    if (uid) root.dbConnect?.put("ConfUINs", [row]).catch(logFailure);
  });
}

function logFailure({ message }: Error): void {
  console.error(`The local database: ${message}`);
}

const numbersOf = (uins: Numbers): number[] => [uins].flat();
