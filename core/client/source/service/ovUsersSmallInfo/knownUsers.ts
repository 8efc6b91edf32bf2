import { unknownName } from "../../ui/unknownName.ts";
import type { UserRow } from "../localTables.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";

export type NamedUser = UserRecord & { DisplayName: string };

export const deletedChange = -1;

/** All known users by number. There can be tens of thousands, so records are stored as received, without copying. */
export class KnownUsers {
  readonly #users = new Map<number, NamedUser>();
  /** The number of the latest change that is known here. The server numbers all changes of its users. */
  lastChange = 0;

  get(uin: number): NamedUser | undefined {
    return this.#users.get(uin);
  }

  /** Returns a copy of the record, with a placeholder as the name of an unknown user. */
  read(uin: number): NamedUser {
    const known = this.#users.get(uin);
    return known ? { ...known } : { UIN: uin, DisplayName: uin === ovConst.VerlaUIN ? ovConst.VerlaName : unknownName };
  }

  all(): Record<string, UserRecord> {
    return Object.fromEntries(this.#users);
  }

  /**
   * Merges a record into the known one. A user without any name stays unknown, so that the server is asked when the
   * name is needed.
   */
  merge(update: UserRecord): void {
    const known = this.#users.get(update.UIN);
    const DisplayName = nameOf(update) ?? known?.DisplayName;
    if (!DisplayName) return;
    const user = Object.assign(known ?? update, known && update, { DisplayName });
    if (!known) this.#users.set(update.UIN, user);
    this.advanceTo(update.ChangeID);
  }

  advanceTo(change: number | undefined): void {
    if (typeof change === "number" && change > this.lastChange) this.lastChange = change;
  }

  clear(): void {
    this.#users.clear();
    this.lastChange = 0;
  }
}

function nameOf({ UIN, DisplayName, Nick, ChangeID }: UserRecord): string | undefined {
  return DisplayName || Nick || (ChangeID === deletedChange ? deletedName(UIN) : undefined);
}

const deletedName = (uin: number) => `${uin} deleted`;

/** Returns the row for the local database. */
export function rowOf(user: UserRecord): UserRow {
  const { UIN, Avatar = 0, Sex = -1, ChangeID = 0, TeamLead = false } = user;
  if (ChangeID === deletedChange) {
    return { UIN, DisplayName: deletedName(UIN), Avatar: 0, Sex: -1, ChangeID, TeamLead: false };
  }
  return {
    UIN,
    DisplayName: nameOf(user) ?? `UIN-${UIN}`,
    Avatar,
    Sex,
    ChangeID,
    TeamLead,
  };
}
