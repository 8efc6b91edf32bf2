/** Options that the user has set for single people, such as receiving their files without a question. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./ovConst.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    customUserOptions: UsersCustomOptions;
  }
}

export interface UserOptions {
  /** Accepts files that the person sends directly, without a question. */
  autoReceive?: boolean;
  /** Shows a notice when the person comes online. */
  notifyOnline?: boolean;
}

type Users = Record<number, UserOptions>;

export class UsersCustomOptions {
  readonly #root: Pick<RootScope, "userStorage">;
  #users: Users = {};

  constructor(root: Pick<RootScope, "userStorage">) {
    this.#root = root;
  }

  async load(): Promise<void> {
    const stored = await this.#root.userStorage.read(ovConst.storageOpts.cUserOpt);
    if (!stored) return;
    const users = ovService.StringToObj(stored as string);
    // Options that were set while loading are newer.
    if (ovService.isObject(users)) this.#users = { ...(users as Users), ...this.#users };
  }

  getUser(uin: number): UserOptions {
    return this.#users[uin] ?? {};
  }

  getOption<N extends keyof UserOptions>(uin: number, name: N): UserOptions[N] {
    return this.getUser(uin)[name];
  }

  setUserOption<N extends keyof UserOptions>(uin: number, name: N, value: UserOptions[N]): void {
    this.#users[uin] = { ...this.getUser(uin), [name]: value };
    this.#root.userStorage.set(ovConst.storageOpts.cUserOpt, JSON.stringify(this.#users));
  }
}

export function usersCustomOptions(root: RootScope): void {
  root.customUserOptions = new UsersCustomOptions(root);
  let isLoaded = false;
  root.$on("restoreMessage", () => {
    if (!isLoaded) void root.customUserOptions.load();
    isLoaded = true;
  });
}
