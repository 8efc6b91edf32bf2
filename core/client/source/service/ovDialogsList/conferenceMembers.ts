import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { text } from "../../ui/texts.ts";
import { unknownName } from "../../ui/unknownName.ts";
import { ovConst } from "../ovConst.ts";
import type { StateChanges, UserRecord } from "../serverMessages/people.ts";
import { type ConferenceEntry, memberFrom } from "./conference.ts";
import type { Kick } from "./events.ts";
import type { OVConferenceList } from "./ovConferenceList.ts";
import type { OVStatusesList } from "./ovStatusesList.ts";
import type { ConferenceMember } from "./records.ts";

interface ConferenceMembers {
  join(uid: number, users: (UserRecord | undefined)[], uins: number[], replace?: boolean): void;
  leave(uid: number, uins: number[]): void;
  kick(kick: Kick, quiet?: boolean): void;
  update(user: UserRecord): void;
  /** Called when users have come online or gone offline. Updates only the conferences that they are in. */
  countAgain(changes: StateChanges): void;
  /** Called when all online states have been reloaded. */
  countAll(): void;
  list(uid: number): ConferenceMember[];
}

/** Keeps the members of each conference, and the number of those online. */
export function conferenceMembers(
  root: RootScope,
  conferences: OVConferenceList,
  states: OVStatusesList,
): ConferenceMembers {
  function count(conference: ConferenceEntry, isOnline = (uin: number) => states.isOnline(uin)): void {
    const { info, members } = conference;
    info.onlineCount = 0;
    for (const uin of members.keys()) if (isOnline(uin)) info.onlineCount++;
    root.$broadcast("updateChUserCount", [info.UID, info.onlineCount]);
  }

  /** Whether the conference is open, so that its members are listed beside it. */
  function isListed(uid: number): boolean {
    const open = root.GetChatID();
    return root.GetChatType() === "UID" && (open === uid || open === -1);
  }

  function join(uid: number, users: (UserRecord | undefined)[], uins: number[], replace = false): void {
    const conference = conferences.get(uid);
    if (!conference) {
      console.log(`__addUsersToConf: uid=${uid} not in list`);
      return;
    }
    const { members } = conference;
    if (replace) members.clear();
    for (const [index, found] of users.entries()) {
      const uin = uins[index];
      const user = found ?? (uin === ovConst.VerlaUIN ? root.$broadcast("getUserSmallInfo", [0]) : undefined);
      if (user) members.set(user.UIN, memberFrom(user));
      else console.log(`warning user id: ${index} uin: ${uin}`);
    }
    if (isListed(conference.info.UID)) root.$broadcast("addUserToConf", [list(uid)]);
    // No sound for the full list, which arrives when the user joins or logs in.
    if (!replace) root.$broadcast("playSound", ["JoinConf"]);
    count(conference);
  }

  function leave(uid: number, uins: number[]): void {
    const conference = conferences.get(uid);
    if (!conference) return;
    const { info, members } = conference;
    for (const uin of new Set(uins)) {
      // The user may leave before the members are loaded.
      if (!members.delete(uin) && !ovService.IM(uin)) continue;
      if (isListed(info.UID)) root.$broadcast("removeUserFromConf", [String(uin)]);
      root.$broadcast("playSound", ["LeaveConf"]);
      if (ovService.IM(uin)) {
        conferences.drop(conference);
        return;
      }
    }
    count(conference);
  }

  function kick(source: Kick, quiet = false): void {
    const { UID, UIN, ModerDisplayName = "", UserDisplayName = "" } = source;
    const isOwn = ovService.IM(UIN);
    const Text = isOwn
      ? text("conf.kickedMe", conferences.getConfName(UID), ModerDisplayName)
      : text("conf.kicked", ModerDisplayName, UserDisplayName);
    if (!isOwn) root.$broadcast("addCustomMSG", [{ ...source, Text }]);
    else if (!quiet) root.$broadcast("shortErrorMsg", [Text]);
    if (isOwn) root.$broadcast("dialogGone", [`UID-${UID}`]);
    leave(UID, [UIN]);
  }

  function list(uid: number): ConferenceMember[] {
    return [...(conferences.get(uid)?.members.values() ?? [])].map((member) => ({ ...member }));
  }

  /** Updates changed names in the lists of members and above new messages. */
  root.$on("setAllUsersInfo", (_event, [users]) => {
    const joined = conferences.all().filter(({ members }) => members.size);
    if (!joined.length) return;
    for (const { UIN } of users) {
      const member = joined.find(({ members }) => members.has(UIN))?.members.get(UIN);
      const DisplayName = member && root.$broadcast("getUserSmallInfo", [UIN])?.DisplayName;
      if (!DisplayName || DisplayName === unknownName || DisplayName === member.DisplayName) continue;
      root.$broadcast("confUpdateUserInfo", [{ UIN, DisplayName }]);
    }
  });

  return {
    join,
    leave,
    kick,
    list,
    update(user) {
      for (const { members } of conferences.all()) {
        const member = members.get(user.UIN);
        if (member) Object.assign(member, user);
      }
    },
    countAll() {
      for (const conference of conferences.all()) if (conference.members.size) count(conference);
    },
    countAgain(changes) {
      const online = new Set(changes.Online);
      const offline = new Set(changes.Offline);
      const isOnline = (uin: number) => !offline.has(uin) && (online.has(uin) || states.isOnline(uin));
      const changed = [...online, ...offline];
      for (const conference of conferences.all()) {
        if (changed.some((uin) => conference.members.has(uin))) count(conference, isOnline);
      }
    },
  };
}
