/**
 * Saves the known users when the program ends, so that the next login has their names even if the local database
 * doesn't work.
 */
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";

const name = ovConst.storageOpts.SMALLUSESRINFO;

/**
 * With more users only the local database has them: writing them here would delay the exit, and reading them the next
 * start.
 */
const maxUsers = 1000;

export async function keepUsers(root: RootScope): Promise<void> {
  const known = root.$broadcast("getAllUsersInfo") ?? {};
  const users = Object.keys(known).length > maxUsers ? "" : JSON.stringify(known);
  await root.Storage.COMMON.save("", "", name, users);
}

export async function readUsers(root: RootScope): Promise<UserRecord[]> {
  const users = ovService.StringToObj((await root.Storage.COMMON.load("", "", name)) ?? "");
  return ovService.isObject(users) ? (Object.values(users) as UserRecord[]) : [];
}
