import type { UserRecord } from "../ovCmdParser/serverRecords.ts";
import { ovConst } from "../ovConst.ts";

export type NamedUser = UserRecord & { DisplayName: string };

/** Stands for the name of who is not known. */
export const unknownName = "noNameUser";

/** Everybody whom the client has met, by number. With tens of thousands of people, records are taken as they come. */
export class KnownUsers {
  readonly #users = new Map<number, UserRecord>();
  /** The server numbers the changes of its users: this is the last one known here. */
  lastChange = 0;

  has(uin: number): boolean {
    return this.#users.has(uin);
  }

  /** A copy of what is known, with a name in any case. */
  read(uin: number): NamedUser {
    const DisplayName = uin === ovConst.VerlaUIN ? ovConst.VerlaName : unknownName;
    return { DisplayName, ...this.#users.get(uin), UIN: uin };
  }

  avatarOf(uin: number): number | undefined {
    return this.#users.get(uin)?.Avatar;
  }

  all(): Record<string, UserRecord> {
    return Object.fromEntries(this.#users);
  }

  /** Brings in what is news about a user. Who has no name yet is not known: the server can still be asked for it. */
  merge(user: UserRecord): void {
    if (user?.UIN === undefined) return;
    const uin = Number(user.UIN);
    const name = nameOf(user);
    if (!name) return;
    const held = this.#users.get(uin);
    if (!held) this.#users.set(uin, user);
    else if (held !== user) Object.assign(held, user);
    (held ?? user).DisplayName = name;
    this.reach(user.ChangeID);
  }

  reach(change: number | undefined): void {
    if (typeof change === "number" && change > this.lastChange) this.lastChange = change;
  }

  clear(): void {
    this.#users.clear();
    this.lastChange = 0;
  }
}

export const deletedChange = -1;

export function nameOf({ UIN, DisplayName, Nick, ChangeID }: UserRecord): string | undefined {
  return DisplayName || Nick || (ChangeID === deletedChange ? `${UIN} deleted` : undefined);
}
