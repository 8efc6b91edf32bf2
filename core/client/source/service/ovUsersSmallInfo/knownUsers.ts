import { unknownName } from "../../ui/unknownName.ts";
import type { UserRow } from "../localTables.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";

export type NamedUser = UserRecord & { DisplayName: string };

export const deletedChange = -1;

/** Everybody whom the client has met, by number. They can be tens of thousands, so records are kept as they come. */
export class KnownUsers {
  readonly #users = new Map<number, NamedUser>();
  /** The server numbers the changes of its users: this is the last one known here. */
  lastChange = 0;

  get(uin: number): NamedUser | undefined {
    return this.#users.get(uin);
  }

  /** A copy of what is known, with a name in any case. */
  read(uin: number): NamedUser {
    const held = this.#users.get(uin);
    return held ? { ...held } : { UIN: uin, DisplayName: uin === ovConst.VerlaUIN ? ovConst.VerlaName : unknownName };
  }

  all(): Record<string, UserRecord> {
    return Object.fromEntries(this.#users);
  }

  /** Brings in the news about a user. Who has no name yet stays unknown, so that the server is asked when it is needed. */
  merge(news: UserRecord): void {
    const held = this.#users.get(news.UIN);
    const DisplayName = nameOf(news) ?? held?.DisplayName;
    if (!DisplayName) return;
    const user = Object.assign(held ?? news, held && news, { DisplayName });
    if (!held) this.#users.set(news.UIN, user);
    this.reach(news.ChangeID);
  }

  reach(change: number | undefined): void {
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

/** What the local database keeps of a user. */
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
