import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { session } from "../session.ts";
import type { FrameName } from "../views.ts";
import type { HubContext, ServerHandlers } from "./hub.ts";

/** What has been entered there is nowhere else. */
const forms: ReadonlySet<FrameName> = new Set<FrameName>(["UserProfile", "HistorySearch"]);

/**
 * From the server's login record to the finished login. The rights and the end of the login may arrive before the local
 * database is open, and the connection may be lost at any step: each step that waited asks whether its session still is
 * the current one.
 */
export function sessionHandlers(context: HubContext): ServerHandlers {
  const { root, statistics } = context;
  /** The login restores a lost session, whose chat window is still there. */
  let resumes = false;
  /** Set from the login record until the rights: they bring up the chat window once in a login. */
  let chatToShow = false;
  let hadChat = false;
  let isSettled = false;
  /** The server may finish the login before the people are there. */
  let finish: ServerMessages[typeof CMD.sc_login_finish] | undefined;

  function startSession(record: ServerMessages[typeof CMD.sc_login]): void {
    const { UserInfo, ServerInfo } = ovConst;
    // What was asked while there was no connection stays without an answer, too.
    context.callbacks.forgetAll();
    session.change("accepted");
    finish = undefined;
    resumes = session.isReturn && hadChat;
    // Another server, or one that was set up anew, gives the numbers of this page's people and messages to others.
    if (resumes && record.ServID && record.ServID !== UserInfo.ServID) {
      location.reload();
      return;
    }
    chatToShow = !resumes;

    Object.assign(UserInfo, record);
    UserInfo.onlineState = UserInfo.State;
    setServerClock(record.CurrentDT);
    ServerInfo.ID ??= UserInfo.ServID === undefined ? null : String(UserInfo.ServID);
    UserInfo.DisplayName = UserInfo.Nick;
    UserInfo.ServID ||= UserInfo.ServerID;
    UserInfo.TechID ||= 0;

    root.$broadcast("setPrivatDialogsIdx", [UserInfo.PvDlgIdx]);
    root.$broadcast("setAllUsersInfo", [[robot(ovConst.VerlaName)]]);
    if (!resumes) root.$broadcast("hideLogin");
    // Whoever writes there goes on, and not in the conversation below.
    else if (!forms.has(root.visibleFrame()) && !document.activeElement?.matches("input, textarea, iframe")) {
      // It takes the page along that it has opened.
      root.$broadcast("showHideMenu", [false]);
      root.$broadcast("setChatViewAndTools", [{}]);
    }
    root.$broadcast("resetStartOrphans");

    const { id } = session;
    let opened = false;
    const onOpen = () => {
      if (opened || session.id !== id) return;
      opened = true;
      loadUsers(id);
    };
    // Without a database the login goes on and takes all users from the server.
    if (!root.$broadcast("initDB", [UserInfo.ServID ?? "", onOpen])) onOpen();
  }

  function loadUsers(id: string): void {
    const known = root.$broadcast("getMaxUserID") ?? 0;
    const newest = ovConst.UserInfo.UsersID ?? 0;
    console.log(`usersID: ${known} maxID: ${newest}`);
    root.$broadcast("loadAllAvatars");
    const goOn = () => {
      if (session.id === id && session.phase === "accepted") finishStart(id);
    };
    if (known !== 0 && known >= newest) {
      goOn();
      return;
    }
    const timer = setTimeout(goOn, serverTimeoutMs);
    const take = (users: UserRecord[]) => {
      clearTimeout(timer);
      if (users.length) {
        root.$broadcast("setAllUsersInfo", [users, true]);
        root.$broadcast("setMaxUserID", [newest]);
      }
      goOn();
    };
    root.SendCMDToServer([CMD.cs_get_fresh_users_data, id, known, take]);
  }

  function finishStart(id: string): void {
    const { UserInfo, LoginInfo } = ovConst;
    ovService.SaveSessionSettings(LoginInfo.login, LoginInfo.rm);
    root.$broadcast("loadUserStatuses");
    root.SendCMDToServer([CMD.cs_login_done, id]);
    goOnline(id);
    if (UserInfo.OptionsPresetCRC32 && UserInfo.OptionsPresetCRC32 !== Number(ovConst.settingsCRC32)) {
      ovConst.settingsCRC32 = UserInfo.OptionsPresetCRC32;
      root.SendCMDToServer([CMD.cs_get_options_preset, id, UserInfo.OptionsPresetID]);
    }
    session.change("loaded");
    if (finish) finishLogin(finish);
  }

  /** Who comes back is there again; only "do not disturb" outlives a login. */
  function goOnline(id: string): void {
    const { dnd, online } = ovConst.states;
    const { UserInfo } = ovConst;
    if (UserInfo.onlineState === dnd || UserInfo.onlineState === online) return;
    console.log("Send set state online");
    root.SendCMDToServer([CMD.cs_set_state, id, online]);
    UserInfo.onlineState = online;
  }

  function takeRights({ RightsSet }: { RightsSet: string }): void {
    ovConst.MyRightsSet = [...RightsSet].map((right) => right !== "0");
    if (chatToShow) {
      chatToShow = false;
      hadChat = true;
      root.$broadcast("showChatWrapper");
      root.$broadcast("showChatFrame", [ovConst.containers.center]);
    }
    root.checkAbilityByRights();
  }

  function finishLogin(record: ServerMessages[typeof CMD.sc_login_finish]): void {
    if (!ovConst.LoggedIn) {
      finish = record;
      return;
    }
    const { RobotNick, CID } = record;
    const { UserInfo } = ovConst;
    if (RobotNick) {
      ovConst.VerlaName = RobotNick;
      root.$broadcast("setAllUsersInfo", [[robot(RobotNick)]]);
    }
    if (CID !== undefined) UserInfo.CID = CID;
    session.change("open");
    root.$broadcast("loadPopularEmoji");
    root.$broadcast("loadPrivateDialogsList", [
      () => {
        // Only now is it certain which of the last messages have not arrived.
        root.$broadcast("restoreMessage");
        if (!resumes && root.GetChatTypeID() === "UIN--1") root.showWelcome();
      },
    ]);
    root.$broadcast("loadHistoryDialogsList");
    root.$broadcast("getIgnoreList");
    root.$broadcast("enableGlobalHotKeys");
    root.$broadcast("hideAllErrors");
    root.$broadcast("setClientTitle");

    if (resumes) resumeChat();
    // The connection may have been lost just before the end of the first login.
    if (!resumes || !isSettled) settleIn();
    tellHost(CMD.ce_login_finish, UserInfo.AutoAwayTime);
    root.$broadcast("hidelockInterface", ["all"]);
    console.log("--------========== LOGGED IN! ==========--------");
  }

  function resumeChat(): void {
    root.$broadcast("showChatWrapper");
    const send = root.SendCMDToServer as (command: unknown[]) => void;
    for (const [code, [_session, ...args]] of context.callbacks.lost) send([code, ovConst.SessionID, ...args]);
    if (statistics && !statistics.isReady()) statistics.loadStat(ovConst.ServerInfo.ID, ovConst.UserInfo.UIN);
  }

  /** The first login of a start: the server and the login are remembered, and the user's own things are loaded. */
  function settleIn(): void {
    isSettled = true;
    const { LoginInfo, ServerInfo, UserInfo, SessionID } = ovConst;
    const servers = root.UNIT.ctrlServersManager;
    if (ServerInfo.ID) root.$broadcast("addServerOnSuccessConnect", [ServerInfo.ID]);
    if (LoginInfo.rm) servers.setAutoConnectInfo(LoginInfo.pwd, true, LoginInfo.servPwd);
    else servers.setAutoConnectInfo("", false, "");

    root.SendCMDToServer([
      CMD.cs_get_msgtemplates,
      SessionID,
      (templates) => {
        UserInfo.Templates = templates;
      },
    ]);
    statistics?.loadStat(ServerInfo.ID, UserInfo.UIN);
  }

  /** The new account logs in over a connection of its own. */
  function loginAsRegistered({ UIN }: { UIN: number }): void {
    const { LoginInfo } = ovConst;
    const { pwd, servPwd, rm } = LoginInfo;
    const { id } = session;
    session.change("login", "");
    setTimeout(() => root.SendCMDToServer([CMD.Login, String(UIN), pwd, servPwd, rm, id]), 100);
  }

  /** A step that still waited in the queue when its session was lost must not bring that back to life. */
  const inSession =
    <T>(step: (data: T) => void) =>
    (data: T): void => {
      if (ovConst.SessionID) step(data);
    };

  return {
    [CMD.sc_login]: inSession(startSession),
    [CMD.sc_get_all_rights]: inSession(takeRights),
    [CMD.sc_login_finish]: inSession(finishLogin),
    [CMD.sc_registered]: loginAsRegistered,
  };
}

function robot(DisplayName: string): UserRecord {
  return { UIN: ovConst.VerlaUIN, DisplayName, ChangeID: 0, Avatar: 0, Sex: -1, TeamLead: true };
}

/** "dd.mm.yyyy.hh.nn.ss.zzz" in UTC; anything else leaves the clock as it is. */
function setServerClock(text: string | undefined): void {
  const fields = (text ?? "").split(".").map(Number);
  if (fields.length !== 7) return;
  const [day, month, year, hours, minutes, seconds, milliseconds] = fields as [number, ...number[]];
  const serverLoginMs = Date.UTC(year!, month! - 1, day, hours, minutes, seconds, milliseconds);
  if (!Number.isNaN(serverLoginMs)) ovConst.serverClock = { serverLoginMs, offsetMs: Date.now() - serverLoginMs };
}
