/** A few choices that the user has made for single people, such as taking their files without being asked. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./ovConst.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    customUserOptions: UsersCustomOptions;
  }
}

export interface UserOptions {
  /** Files that he sends directly come without a question. */
  autoReceive?: boolean;
  /** A notice tells when he logs in. */
  notifyOnline?: boolean;
}

type Users = Record<number, UserOptions>;

const saveDelay = 100;

export class UsersCustomOptions {
  readonly #root: Pick<RootScope, "Storage">;
  #users: Users = {};
  #saving: ReturnType<typeof setTimeout> | undefined;

  constructor(root: Pick<RootScope, "Storage">) {
    this.#root = root;
  }

  async load(): Promise<void> {
    const stored = await this.#root.Storage.COMMON.load("", "", ovConst.storageOpts.cUserOpt);
    if (!stored) return;
    const users = ovService.StringToObj(stored as string);
    // What was chosen meanwhile counts.
    if (ovService.isObject(users)) this.#users = { ...(users as Users), ...this.#users };
  }

  saveAll(): Promise<void> {
    return this.#root.Storage.COMMON.save("", "", ovConst.storageOpts.cUserOpt, JSON.stringify(this.#users));
  }

  getUser(uin: number): UserOptions {
    return this.#users[uin] ?? {};
  }

  getOption<N extends keyof UserOptions>(uin: number, name: N): UserOptions[N] {
    return this.getUser(uin)[name];
  }

  /** Changes that come together are stored together. */
  setUserOption<N extends keyof UserOptions>(uin: number, name: N, value: UserOptions[N]): void {
    this.#users[uin] = { ...this.getUser(uin), [name]: value };
    this.#saving ??= setTimeout(() => {
      this.#saving = undefined;
      void this.saveAll();
    }, saveDelay);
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
