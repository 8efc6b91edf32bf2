import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { LocalDb } from "../localDb.ts";
import type { MembersRow } from "../localTables.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { deletedChange, KnownUsers, type NamedUser, rowOf } from "./knownUsers.ts";
import { readUsers } from "./lastUsers.ts";
import { userLookups } from "./lookups.ts";
import { openDirectory } from "./openDirectory.ts";

/** One or several user numbers. */
export type Numbers = number | number[];

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** The page's own database of the server; none before a login, or when it does not work. */
    dbConnect?: LocalDb | undefined;
  }
  interface PageEvents {
    /** True when the directory takes the call; `done` follows once, with the error when the database did not open. */
    initDB(serverId: number | string, done: (error?: unknown) => void): boolean;
    getUserSmallInfo(uin: number): NamedUser | undefined;
    /** Every known user by number. */
    getAllUsersInfo(): Record<string, UserRecord>;
    /** With `store` the records also go into the local database. */
    setAllUsersInfo(users: UserRecord[], store?: boolean): void;
    getMaxUserID(): number;
    setMaxUserID(changeId: number): void;
    /** `force` asks the server also for users that are known. */
    getInfoByUserUINs(uins: Numbers, done: (users: NamedUser[]) => void, force?: boolean): void;
    /** Checksums of the users' pictures: 0 for who has none, nothing for who is unknown. */
    getUserAvatarCRC(uins: Numbers): (number | undefined)[];
    removeUsers(uins: Numbers): void;
    getConfUins(uid: number, done: (rows: MembersRow[]) => void): void;
    setConfUins(uid: number, crc32: number, uins: string): void;
  }
}

/** The user directory: whoever needs the name behind a user number asks here. */
export function ovUsersSmallInfo(root: RootScope): void {
  const known = new KnownUsers();
  const lookups = userLookups(root, known);
  let db: LocalDb | undefined;
  /** The name of the database whose users are known. */
  let opened: string | undefined;
  let isOpening = false;
  // A worker takes its time to start, most of all while a login draws the chat window.
  requestIdleCallback(() => {
    if (db) return;
    db = new LocalDb();
    db.prepare();
  });

  async function open(name: string): Promise<void> {
    // Another login may have begun meanwhile, perhaps with another server.
    if (isOpening) db?.abandon(new Error("Another login has begun."));
    if (!db || db.failure) db = new LocalDb();
    const mine = db;
    root.dbConnect = undefined;
    // After a lost connection the names are still wanted. What has changed since the database was written comes anew.
    if (name === opened) known.lastChange = 0;
    else known.clear();
    opened = name;
    isOpening = true;
    try {
      const users = await openDirectory(mine, name);
      for (const user of users) known.merge(user);
      console.log(`Users loaded: ${users.length}`);
      root.dbConnect = mine;
    } finally {
      if (db === mine) isOpening = false;
    }
  }

  function take(users: UserRecord[], store = false): void {
    if (!Array.isArray(users)) return;
    for (const user of users) known.merge(user);
    if (store) keep(users);
    lookups.settle(users);
  }

  function keep(users: UserRecord[]): void {
    const rows = users.map((user) => rowOf(known.get(user.UIN) ?? user));
    root.dbConnect?.put("Users", rows).catch((error) => {
      // With a later change stored, the next login would never ask for this one.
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
        // Another login may have begun meanwhile.
        if (!isOpening) take(users);
        done(error);
      },
    );
    return true;
  });
  // Asked for every row of long lists.
  root.$on("getUserSmallInfo", (_event, [uin]) => (uin === undefined ? undefined : known.read(uin)));
  root.$on("getAllUsersInfo", () => known.all());
  root.$on("setAllUsersInfo", (_event, [users, store]) => take(users, store));
  root.$on("getMaxUserID", () => known.lastChange);
  root.$on("setMaxUserID", (_event, [change]) => known.reach(change));
  root.$on("getInfoByUserUINs", (_event, [uins, done, force]) => lookups.find(numbersOf(uins), done, force));
  root.$on("getUserAvatarCRC", (_event, [uins]) => numbersOf(uins).map((uin) => known.get(uin)?.Avatar));
  root.$on("removeUsers", (_event, [uins]) => {
    const removed = numbersOf(uins).map((UIN) => ({ UIN, ChangeID: deletedChange }));
    if (!removed.length) return;
    take(removed, true);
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
