/** The users that were known when the program ended: with them a login does without the local database, too. */
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { UserRecord } from "../serverMessages/people.ts";

const name = ovConst.storageOpts.SMALLUSESRINFO;

/** More are left to the local database alone: to write them here would hold up the end, and to read them the next start. */
const mostUsers = 1000;

export async function keepUsers(root: RootScope): Promise<void> {
  const known = root.$broadcast("getAllUsersInfo") ?? {};
  const users = Object.keys(known).length > mostUsers ? "" : JSON.stringify(known);
  await root.Storage.COMMON.save("", "", name, users);
}

export async function readUsers(root: RootScope): Promise<UserRecord[]> {
  const users = ovService.StringToObj((await root.Storage.COMMON.load("", "", name)) ?? "");
  return ovService.isObject(users) ? (Object.values(users) as UserRecord[]) : [];
}
