// node scripts/addServer.ts HOST PORT NAME
// Saves a chat server in the profile of the current user (HOME). The client lists it at its next start.

import { DbWork } from "../core/service/DbWork.ts";
import { updateDB } from "../core/service/dbUpdate.ts";
import { getProfilePath, testProfile } from "../core/service/Profile.ts";
import { OVPathes } from "../core/service/records.ts";
import { paths } from "../shell/paths.ts";

const [IP = "", port = "", name = ""] = process.argv.slice(2);
testProfile(OVPathes.Index, paths.exe);
DbWork.Init(`${getProfilePath()}/db/main.db`);
DbWork.connect();
updateDB();
const { serverExists, addServer } = DbWork.do.servers;
if (!serverExists(IP, port)) {
  const unset = { description: null, pwd: null, alternate_ip: null, alternate_port: null, secure: 0 };
  addServer({ IP, port: Number(port), name, ...unset });
}
DbWork.close();
