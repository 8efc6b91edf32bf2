import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import { conferenceMembers } from "./conferenceMembers.ts";
import { ignoreList } from "./ignoreList.ts";
import { handleReadReceipts, messageRouter } from "./messageRouter.ts";
import { OVConferenceList } from "./ovConferenceList.ts";
import { OVHistoryDialogsList } from "./ovHistoryDialogsList.ts";
import { OVPrivatesList, type RouteMessage } from "./ovPrivatesList.ts";
import { OVStatusesList } from "./ovStatusesList.ts";
import { updatePartnerNames } from "./partnerUpdates.ts";
import { privateListLoader } from "./privateListLoader.ts";
import { privateOpening } from "./privateOpening.ts";
import { privateProfiles } from "./privateProfiles.ts";
import "./events.ts";

/** After this time the online states are reloaded when the user returns to the window. */
const statesMaxAgeMs = 600_000;

/**
 * The models of the user's dialogs: private ones, conferences, and who is online. Other units only use them through
 * events.
 */
export function ovDialogsList(root: RootScope): void {
  const states = new OVStatusesList(root);
  const historyDialogs = new OVHistoryDialogsList(root);
  const route: RouteMessage = (message) => router(message);
  const privates = new OVPrivatesList(root, route, historyDialogs, states);
  const conferences = new OVConferenceList(root, route);
  const router = messageRouter(root, { privates, conferences });
  const members = conferenceMembers(root, conferences, states);
  const loader = privateListLoader(privates);
  const opening = privateOpening(privates);
  const profiles = privateProfiles(privates);
  privates.messages.onChange(loader.save);
  handleReadReceipts(root, { privates, conferences }, loader.save);
  ignoreList(root);
  updatePartnerNames(privates);

  // A new session begins. Pending requests of the previous one won't be answered.
  root.$on("setPrivatDialogsIdx", (_event, [index]) => {
    loader.setDialogIdx(index);
    opening.restart();
    for (const { info, messages } of privates.all()) messages.restart(info.IDMsgGot);
    for (const { messages } of conferences.all()) messages.restart();
  });

  // Private dialogs
  root.$on("OpenPrivate", (_event, [uin, opened]) => opening.open(uin, opened));
  root.$on("OpenPrivateRequest", (_event, [grant]) => opening.grant(grant));
  root.$on("OnPrivateMessage", (_event, [message]) => privates.messages.onMessage(message));
  root.$on("AddPrivate", (_event, [uin]) => opening.add(uin));
  root.$on("removeDialogFromList", (_event, [uin, unasked]) => {
    opening.close(uin);
    privates.removePrivate(uin);
    root.$broadcast("removePrivateFromDialogs", [uin, unasked]);
  });
  // Lists the robot's dialog when the server sends something in its name. Otherwise the user wouldn't notice.
  root.$on("addCustomMSG", (_event, [{ UIN, UID, Msg }]) => {
    // The robot's greeting has no `Msg`.
    if (UIN !== ovConst.VerlaUIN || UID !== undefined || !Msg) return;
    if (!privates.hasPrivate(UIN)) privates.merge({ UIN, DisplayName: ovConst.VerlaName });
    root.$broadcast("updateCounter", [{ UIN, MsgCut: Msg }]);
  });
  root.$on("loadPrivateDialogsList", async (_event, [done]) => {
    const session = ovConst.SessionID;
    conferences.dropUnconfirmed();
    if (!(await loader.load())) return;
    opening.resume();
    const open = root.GetChatType() === "UID" ? conferences : privates;
    await open.get(root.GetChatID())?.messages.idle();
    if (ovConst.SessionID === session) done?.();
  });
  root.$on("clearPrivatesOnReconnect", () => privates.clearPrivates());
  root.$on("getQuickUserInfo", (_event, [uin, take]) => take(privates.getPrivateInfo(uin)));
  root.$on("getUserProfile", (_event, [uin, changeId, take]) => profiles.get(uin, changeId, take));
  root.$on("invalidateProfilesFields", () => profiles.invalidate());
  root.$on("getActiveProcess", (_event, [uin]) => profiles.askActiveWindow(uin));
  root.$on("getMyMessagesState", (_event, [uin]) => privates.getMyMsgReadState(uin));

  // Conferences
  root.$on("OpenConf", (_event, [uid, password]) => conferences.showConf(uid, password));
  root.$on("serverRefused", () => {
    opening.forgetPendingRequests();
    conferences.forgetPendingRequests();
  });
  root.$on("leaveConf", (_event, [uid]) => void conferences.leaveConf(uid));
  root.$on("OnConfMessage", (_event, [message]) => conferences.messages.onMessage(message));
  root.$on("addNewConfData", (_event, [conference]) => conferences.addConf(conference));
  root.$on("confUserList", (_event, [uid, users, uins, replace]) => members.join(uid, users, uins, replace));
  root.$on("confLeaveUser", (_event, [{ UID, UINS }]) => members.leave(UID, UINS));
  root.$on("confKickUser", (_event, [kick, quiet]) => members.kick(kick, quiet));
  root.$on("confUpdateUserInfo", (_event, [user]) => members.update(user));
  root.$on("clearConfOnReconnect", () => conferences.clearUserList());
  root.$on("getConfUsersList", (_event, [uid, take]) => take(members.list(uid)));
  root.$on("getUserConfCount", (_event, [uid]) => conferences.get(uid)?.members.size ?? 0);
  root.$on("getConfMediaStatus", (_event, [uid]) => conferences.getConfMediaStatus(uid));
  root.$on("conf_status_change", (_event, [status]) => conferences.setMediaStatus(status));
  root.$on("hasConf", (_event, [uid, take]) => take(conferences.hasConf(uid)));

  // Messages
  root.$on("getHistoryMsgRange", (_event, [id, type]) =>
    type === "UIN" ? opening.loadOlder(id) : conferences.messages.loadOlder(id),
  );
  root.$on("drawHistoryMessages", (_event, [history]) => privates.messages.onHistory(history));
  root.$on("onConfHistory", (_event, [history]) => conferences.messages.onHistory(history));
  root.$on("clearPrivHistory", (_event, [uin, keep, clearWindow]) =>
    privates.get(uin)?.messages.clear(privates.getLastIdx(uin), keep, clearWindow),
  );
  root.$on("clearConfHistory", (_event, [uid, keep, clearWindow]) =>
    conferences.get(uid)?.messages.clear(conferences.getLastMsgIdx(uid), keep, clearWindow),
  );
  root.$on("forgetMessages", (_event, [dialog]) => {
    const { type, id = 0 } = readDialogId(dialog) ?? {};
    (type === "UID" ? conferences : privates).get(id)?.messages.forget();
    if (type === "UIN") profiles.forget(id);
  });
  root.$on("getFirstLastMsg", (_event, [id, first, type]) => {
    if (first) return privates.getFirstIdx(id);
    return type === "UID" ? conferences.getLastMsgIdx(id) : privates.getLastIdx(id);
  });
  root.$on("getPrivatHistoryMsg", (_event, [uin, index]) => privates.messages.getHistoryMsg(uin, index));
  root.$on("getConfHistoryMsg", (_event, [uid, index]) => conferences.messages.getHistoryMsg(uid, index));
  root.$on("messageFound", (_event, [id, message]) => {
    (message.UID === undefined ? privates : conferences).messages.keepFound(id, message);
  });
  root.$on("getForwardTargets", (_event, [take]) =>
    take({ privates: privates.getPrivatesSnapshot(), confs: conferences.getActiveConfs() }),
  );

  // People
  let statesLoadedAt = 0;
  const loadStates = (loaded?: () => void) => {
    statesLoadedAt = performance.now();
    states.loadUserStatuses(() => {
      privates.takeStates();
      members.countAll();
      loaded?.();
    });
  };
  const broadcastStates = () => root.$broadcast("allUsersOnlineStatusesChanged", [states.getAllState()]);
  root.$on("getUserState", (_event, [uin, take]) => {
    const state = states.getUserState(uin);
    take?.(state);
    return state;
  });
  /**
   * Compares the user's presence with the server's. If another computer of theirs has set "away" because it is idle,
   * the server gets the presence of this one. Any other change made there is adopted here.
   */
  const compareOwnState = () => {
    const { UserInfo } = ovConst;
    const { away, offline } = ovConst.states;
    const serverState = states.getAllState().get(UserInfo.UIN) ?? offline;
    if (serverState === UserInfo.onlineState || serverState === offline) return;
    if (serverState === away) root.SendCMDToServer([CMD.cs_set_state, ovConst.SessionID, UserInfo.onlineState]);
    else root.$broadcast("changeOwnState", [serverState]);
  };
  root.$on("loadUserStatuses", () => loadStates());
  root.$on("on_mainWindowFocused", () => {
    if (!ovConst.LoggedIn || performance.now() - statesLoadedAt <= statesMaxAgeMs) return;
    const { onlineState } = ovConst.UserInfo;
    // The user may have changed the presence before the response arrived.
    loadStates(() => onlineState === ovConst.UserInfo.onlineState && compareOwnState());
  });
  root.$on("changeOwnState", (_event, [state]) => {
    ovConst.UserInfo.onlineState = state;
    states.setUserState(ovConst.UserInfo.UIN, state);
    broadcastStates();
    root.$broadcast("setClientTitle");
  });
  root.$on("changeUserState", (_event, [{ UIN, State }]) => {
    if (State === undefined) return;
    privates.setState(UIN, State);
    broadcastStates();
  });
  root.$on("onlineOfflineUsers", (_event, [changes]) => {
    if (!ovConst.LoggedIn) return;
    const { Online, Offline, States } = changes;
    members.countAgain(changes);
    for (const [index, uin] of Online.entries()) privates.setState(uin, States[index] ?? ovConst.states.online);
    for (const uin of Offline) if (!ovService.IM(uin)) privates.setState(uin, ovConst.states.offline);
    broadcastStates();
  });
  root.$on("loadHistoryDialogsList", () => void historyDialogs.load());
  root.$on("getHistoryDialogs", () => historyDialogs.getHistoryList());
  root.$on("historyRemoveUser", (_event, [uin]) => void historyDialogs.removeUser(uin));
}
