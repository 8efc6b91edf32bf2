import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { UserRecord } from "../ovCmdParser/serverRecords.ts";
import { deletedChange, KnownUsers, type NamedUser } from "./knownUsers.ts";
import { userLookups } from "./lookups.ts";

type Numeric = number | string;
/** User numbers, one by one or as a text joined by ",". */
type Numbers = Numeric | Numeric[];

/** The members of a conference, as of the checksum that the server gives their list. */
export interface MembersRow {
  UID: number;
  CRC32: number;
  /** User numbers joined by ",". */
  UINS: string;
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** True when the directory takes the call; `done` follows once, with the error when the database did not open. */
    initDB(serverId: Numeric, done: (error?: unknown) => void): boolean;
    getUserSmallInfo(uin: Numeric): NamedUser | undefined;
    /** Merges one user into memory. */
    setUserSmallInfo(user: UserRecord): void;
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
    setConfUins(uid: number, crc32: Numeric, uins: string): void;
  }
}

/** The user directory: whoever needs the name of a user number asks here. */
export function ovUsersSmallInfo(root: RootScope): void {
  const known = new KnownUsers();
  const lookups = userLookups(root, known);
  const members = new Map<number, MembersRow>();

  function take(users: UserRecord[]): void {
    if (!Array.isArray(users)) return;
    for (const user of users) known.merge(user);
    lookups.settle(users);
  }

  root.$on("initDB", (_event, [, done]) => {
    known.clear();
    members.clear();
    done();
    return true;
  });
  root.$on("getUserSmallInfo", (_event, [uin]) => {
    const [number] = numbersOf(uin);
    return number === undefined ? undefined : known.read(number);
  });
  root.$on("setUserSmallInfo", (_event, [user]) => known.merge(user));
  root.$on("getAllUsersInfo", () => known.all());
  root.$on("setAllUsersInfo", (_event, [users]) => take(users));
  root.$on("getMaxUserID", () => known.lastChange);
  root.$on("setMaxUserID", (_event, [change]) => known.reach(change));
  root.$on("getInfoByUserUINs", (_event, [uins, done, force]) => lookups.find(numbersOf(uins), done, force));
  root.$on("getUserAvatarCRC", (_event, [uins]) => numbersOf(uins).map((uin) => known.avatarOf(uin)));
  root.$on("removeUsers", (_event, [uins]) => {
    const removed = numbersOf(uins);
    if (!removed.length) return;
    take(removed.map((UIN) => ({ UIN, ChangeID: deletedChange })));
    members.clear();
  });
  root.$on("getConfUins", (_event, [uid, done]) => {
    const row = members.get(uid);
    done(row ? [row] : []);
  });
  root.$on("setConfUins", (_event, [uid, crc32, uins]) => {
    const row = { UID: Number(uid), CRC32: Number(crc32), UINS: uins ?? "" };
    if (row.UID && !Number.isNaN(row.CRC32)) members.set(row.UID, row);
  });
}

function numbersOf(uins: Numbers | null | undefined): number[] {
  const list = Array.isArray(uins) ? uins : String(uins ?? "").split(",");
  return list.map((uin) => Number.parseInt(String(uin), 10)).filter((uin) => !Number.isNaN(uin));
}
