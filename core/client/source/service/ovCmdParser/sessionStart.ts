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

/** Frames with input that would be lost if they were closed. */
const framesWithInput: ReadonlySet<FrameName> = new Set<FrameName>(["UserProfile", "HistorySearch"]);

/**
 * Runs a login from the server's first record to its end. Rights and `sc_login_finish` may arrive before the local
 * database is open, and the connection may be lost at any step. So each asynchronous step checks whether its session is
 * still the current one.
 */
export function sessionHandlers(context: HubContext) {
  const { root, statistics } = context;
  /** Whether the login restores a lost session, whose chat window still exists. */
  let isResuming = false;
  /** Whether the chat window opens when the rights arrive. They may arrive several times in a session. */
  let isChatPending = false;
  let hasShownChat = false;
  let isFirstLoginDone = false;
  /** Set if the server finishes the login before the users are loaded. */
  let pendingFinish: ServerMessages[typeof CMD.sc_login_finish] | undefined;

  function startSession(record: ServerMessages[typeof CMD.sc_login]): void {
    const { UserInfo, ServerInfo } = ovConst;
    // Requests made without a connection won't be answered either.
    context.callbacks.forgetAll();
    session.change("accepted");
    pendingFinish = undefined;
    isResuming = session.isReconnect && hasShownChat;
    // On another server, or one that was set up anew, the IDs of the loaded users and messages belong to others.
    if (isResuming && record.ServID && record.ServID !== UserInfo.ServID) {
      location.reload();
      return;
    }
    isChatPending = !isResuming;

    Object.assign(UserInfo, record);
    UserInfo.onlineState = UserInfo.State;
    setServerClock(record.CurrentDT);
    ServerInfo.ID ??= UserInfo.ServID === undefined ? null : String(UserInfo.ServID);
    UserInfo.DisplayName = UserInfo.Nick;
    UserInfo.ServID ||= UserInfo.ServerID;
    UserInfo.TechID ||= 0;

    root.$broadcast("setPrivatDialogsIdx", [UserInfo.PvDlgIdx]);
    root.$broadcast("setAllUsersInfo", [[robot(ovConst.VerlaName)]]);
    if (!isResuming) root.$broadcast("hideLogin");
    // Returns to the conversation, unless the user is typing somewhere else.
    else if (!framesWithInput.has(root.visibleFrame()) && !document.activeElement?.matches("input, textarea, iframe")) {
      // Also closes the page that was opened from the menu.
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
    // Without a database, all users are fetched from the server.
    if (!root.$broadcast("initDB", [UserInfo.ServID ?? "", onOpen])) onOpen();
  }

  function loadUsers(id: string): void {
    const known = root.$broadcast("getMaxUserID") ?? 0;
    const newest = ovConst.UserInfo.UsersID ?? 0;
    console.log(`usersID: ${known} maxID: ${newest}`);
    root.$broadcast("loadAllAvatars");
    const proceed = () => {
      if (session.id === id && session.phase === "accepted") finishStart(id);
    };
    if (known !== 0 && known >= newest) {
      proceed();
      return;
    }
    const timer = setTimeout(proceed, serverTimeoutMs);
    const onUsers = (users: UserRecord[]) => {
      clearTimeout(timer);
      if (users.length) {
        root.$broadcast("setAllUsersInfo", [users, true]);
        root.$broadcast("setMaxUserID", [newest]);
      }
      proceed();
    };
    root.SendCMDToServer([CMD.cs_get_fresh_users_data, id, known, onUsers]);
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
    if (pendingFinish) finishLogin(pendingFinish);
  }

  /** Sets the user online. Of the earlier states, only "do not disturb" is kept. */
  function goOnline(id: string): void {
    const { dnd, online } = ovConst.states;
    const { UserInfo } = ovConst;
    if (UserInfo.onlineState === dnd || UserInfo.onlineState === online) return;
    console.log("Send set state online");
    root.SendCMDToServer([CMD.cs_set_state, id, online]);
    UserInfo.onlineState = online;
  }

  function applyRights({ RightsSet }: { RightsSet: string }): void {
    ovConst.MyRightsSet = [...RightsSet].map((right) => right !== "0");
    if (isChatPending) {
      isChatPending = false;
      hasShownChat = true;
      root.$broadcast("showChatWrapper");
      root.$broadcast("showChatFrame", [ovConst.containers.center]);
    }
    root.checkAbilityByRights();
  }

  function finishLogin(record: ServerMessages[typeof CMD.sc_login_finish]): void {
    if (!ovConst.LoggedIn) {
      pendingFinish = record;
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
        // From here on the outbox can check which messages were not delivered.
        root.$broadcast("restoreMessage");
        if (!isResuming && root.GetChatTypeID() === "UIN--1") root.showWelcome();
      },
    ]);
    root.$broadcast("loadHistoryDialogsList");
    root.$broadcast("getIgnoreList");
    root.$broadcast("enableGlobalHotKeys");
    root.$broadcast("hideAllErrors");
    root.$broadcast("setClientTitle");

    if (isResuming) resumeChat();
    // The connection may have been lost just before the end of the first login.
    if (!isResuming || !isFirstLoginDone) completeFirstLogin();
    tellHost(CMD.ce_login_finish, UserInfo.AutoAwayTime);
    root.$broadcast("hidelockInterface", ["all"]);
    console.log("--------========== LOGGED IN! ==========--------");
  }

  function resumeChat(): void {
    root.$broadcast("showChatWrapper");
    const send = root.SendCMDToServer as (command: unknown[]) => void;
    for (const [code, [_session, ...args]] of context.callbacks.interrupted) send([code, ovConst.SessionID, ...args]);
    if (statistics && !statistics.isReady()) statistics.loadStat(ovConst.ServerInfo.ID, ovConst.UserInfo.UIN);
  }

  /** Runs once after a start: remembers the server and the login, and loads the user's templates and statistics. */
  function completeFirstLogin(): void {
    isFirstLoginDone = true;
    const { ServerInfo, UserInfo, SessionID } = ovConst;
    const servers = root.UNIT.ctrlServersManager;
    if (ServerInfo.ID) root.$broadcast("addServerOnSuccessConnect", [ServerInfo.ID]);
    servers.saveLogin();

    root.SendCMDToServer([
      CMD.cs_get_msgtemplates,
      SessionID,
      (templates) => {
        UserInfo.Templates = templates;
      },
    ]);
    statistics?.loadStat(ServerInfo.ID, UserInfo.UIN);
  }

  /** Logs the new account in over a new connection. */
  function loginAsRegistered({ UIN }: { UIN: number }): void {
    const { LoginInfo } = ovConst;
    const { pwd, servPwd, rm } = LoginInfo;
    const { id } = session;
    session.change("login", "");
    setTimeout(() => root.SendCMDToServer([CMD.Login, String(UIN), pwd, servPwd, rm, id]), 100);
  }

  /** Skips steps that arrive after their session has ended: they must not revive it. */
  const inSession =
    <T>(step: (data: T) => void) =>
    (data: T): void => {
      if (ovConst.SessionID) step(data);
    };

  return {
    [CMD.sc_login]: inSession(startSession),
    [CMD.sc_get_all_rights]: inSession(applyRights),
    [CMD.sc_login_finish]: inSession(finishLogin),
    [CMD.sc_registered]: loginAsRegistered,
  } satisfies ServerHandlers;
}

function robot(DisplayName: string): UserRecord {
  return { UIN: ovConst.VerlaUIN, DisplayName, ChangeID: 0, Avatar: 0, Sex: -1, TeamLead: true };
}

/** Parses "dd.mm.yyyy.hh.nn.ss.zzz" in UTC. Ignores anything else. */
function setServerClock(text: string | undefined): void {
  const fields = (text ?? "").split(".").map(Number);
  if (fields.length !== 7) return;
  const [day, month, year, hours, minutes, seconds, milliseconds] = fields as [number, ...number[]];
  const serverLoginMs = Date.UTC(year!, month! - 1, day, hours, minutes, seconds, milliseconds);
  if (!Number.isNaN(serverLoginMs)) ovConst.serverClock = { serverLoginMs, offsetMs: Date.now() - serverLoginMs };
}
