import { CMD } from "../../../modules/cmd/cmd.ts";
import type { WebinarAction } from "../../../modules/ovtools/media/webinarState.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { EventArgs, EventName } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { text } from "../../ui/texts.ts";
import { unknownName } from "../../ui/unknownName.ts";
import { ovConst } from "../ovConst.ts";
import { responseOf, type ServerMessages } from "../serverMessages/index.ts";
import { openOrOffer } from "../userAttention.ts";
import type { FrameName } from "../views.ts";
import { joinHandlers } from "./conferenceJoin.ts";
import type { HubContext, ServerHandlers } from "./hub.ts";

/** The events with a single record as argument. */
type RecordEvent = { [N in EventName]: EventArgs<N> extends [unknown, ...unknown[]] ? N : never }[EventName];

/** Returns a handler for each command of the server. */
export function serverHandlers(context: HubContext) {
  const { root, callbacks } = context;
  const send = root.$broadcast.bind(root);

  /** Passes the record on as an event. */
  const emit =
    <N extends RecordEvent>(event: N) =>
    (data: EventArgs<N>[0]): void => {
      (send as (event: EventName, args: unknown[]) => void)(event, [data]);
    };

  /** Passes the record to the first callback that waits for it, or to `onUnsolicited` if there is none. */
  const resolveRequest = <C extends keyof ServerMessages>(
    reply: C,
    onUnsolicited?: (data: ServerMessages[C]) => void,
  ) => {
    const requests = Object.entries(responseOf).flatMap(([request, code]) => (code === reply ? [request] : []));
    return (data: ServerMessages[C]): void => {
      if (!requests.some((request) => callbacks.resolve(request, data))) onUnsolicited?.(data);
    };
  };

  /**
   * Passes a profile to the callback that waits for this person. The oldest one may wait for another person, whose
   * request the server has refused.
   */
  const resolvePersonRequest =
    <T extends { UIN?: number }>(request: string) =>
    (profile: T): void => {
      const isRequested = ({ uin }: { uin?: number }) => profile.UIN === undefined || uin === profile.UIN;
      callbacks.takeFirst(request, isRequested)?.(profile);
    };

  /** Unlocks the interface, which a request may have locked until its response. */
  const unlockInterface =
    <T>(then: (data: T) => void) =>
    (data: T): void => {
      send("hidelockInterface");
      then(data);
    };

  const page = (frame: FrameName) => () => ({
    target: frame,
    open() {
      // This client may not have the page.
      if (root.$isAnswered(`show${frame}`)) send("setChatViewAndTools", [{ frame }]);
    },
  });
  /** What the server can open in the window, by its number. */
  const places: Record<number, (id: number) => { target: string; open: () => void }> = {
    1: (uin) => ({ target: `UIN-${uin}`, open: () => send("OpenPrivate", [uin]) }),
    2: (uid) => ({ target: `UID-${uid}`, open: () => send("OpenConf", [uid]) }),
    3: page("Forum"),
    4: page("Kanban"),
    5: page("BBS"),
    6: page("SendBroadcast"),
    8: page("CreateConf"),
    9: () => ({ target: "ConfManagerWindow", open: () => send("showConfManager") }),
  };

  const stopTransfer =
    (direction?: "outgoing" | "incoming") =>
    ({ UIN }: { UIN: number }) =>
      send("on_file_direct_stopped", [UIN, direction]);

  return {
    ...joinHandlers(context),

    // Messages and dialogs
    [CMD.sc_private]: (message) => message && send("OnPrivateMessage", [message]),
    [CMD.sc_put_msg2txt_channel]: (message) => message && send("OnConfMessage", [message]),
    [CMD.sc_grant_private_access]: unlockInterface(emit("OpenPrivateRequest")),
    [CMD.sc_private_read]: resolveRequest(CMD.sc_private_read, (mark) =>
      send("on_private_read_notify", [{ ...mark, iRead: true }]),
    ),
    [CMD.sc_private_read_notify]: emit("on_private_read_notify"),
    [CMD.sc_private_got_notify]: emit("on_private_got_notify"),
    [CMD.sc_conf_read]: emit("on_conf_read"),
    [CMD.sc_sync_private_history]: resolveRequest(CMD.sc_sync_private_history, emit("drawHistoryMessages")),
    [CMD.sc_channel_history_messages]: unlockInterface(
      resolveRequest(CMD.sc_channel_history_messages, emit("onConfHistory")),
    ),
    [CMD.sc_typing_notify]: emit("onTypingNotify"),
    [CMD.sc_typing_notify_conf]: emit("onTypingNotify"),
    [CMD.sc_integrations]: emit("on_sc_integrations"),
    [CMD.sc_tech_message]: (notice) => send("addCustomMSG", [{ ...notice, isTechMsg: true }]),
    [CMD.sc_remove_conversations]: ({ Private, Conf }) => {
      if (Private) send("clearAllDialogsMessages");
      if (Conf) send("clearAllConfMessages");
    },

    // Conferences
    [CMD.sc_leave_txt_channel]: emit("confLeaveUser"),
    [CMD.sc_kill_txt_ch]: ({ UID }) => {
      send("conferenceClosed", [UID]);
      send("confLeaveUser", [{ UID, UINS: [ovConst.UserInfo.UIN] }]);
    },
    [CMD.sc_tech_kick]: (kick) => send("confKickUser", [{ ...kick, UIN: ovConst.UserInfo.UIN }, true]),
    [CMD.sc_conf_status_change]: emit("conf_status_change"),
    [CMD.sc_txt_channel_give_grant]: (grant) => {
      ovConst.confsGrants[grant.UID] = grant;
    },

    // Users
    [CMD.sc_user_state]: emit("changeUserState"),
    [CMD.sc_just_connect_disconnect_users]: emit("onlineOfflineUsers"),
    [CMD.sc_online_notify]: ({ UIN }) => {
      const showNotice = ([user]: { DisplayName: string; ChangeID?: number | undefined }[]) => {
        // The server sends -1 for a user that doesn't exist any more.
        if (!user || user.DisplayName === unknownName || user.ChangeID === -1) return;
        const Text = text("person.cameOnline", user.DisplayName);
        send("addCustomMSG", [{ UIN, inOnline: true, noBlink: true, Text }]);
      };
      send("getInfoByUserUINs", [UIN, showNotice]);
    },
    [CMD.sc_users_changeid_data]: (users) => {
      const questions = [CMD.cs_get_users_changeid_data, CMD.cs_get_fresh_users_data];
      if (questions.some((question) => callbacks.resolve(question, users))) return;
      // Only a record of the user's own acknowledges a change of their profile.
      const me = users.find(({ UIN }) => ovService.IM(UIN));
      if (me) callbacks.takeFirst(CMD.cs_set_uin_info, () => true)?.(users);
      if (me?.DisplayName) send("changeMyName", [me.DisplayName]);
      send("setAllUsersInfo", [users, true]);
    },
    [CMD.sc_all_users_changed]: () =>
      root.SendCMDToServer([
        CMD.cs_get_fresh_users_data,
        ovConst.SessionID,
        0,
        (users) => {
          if (users.length) send("setAllUsersInfo", [users, true]);
        },
      ]),
    [CMD.sc_remove_users]: ({ UINS }) => {
      if (UINS.length) send("removeUsers", [UINS]);
    },
    [CMD.sc_private_info]: unlockInterface(resolvePersonRequest(CMD.cs_get_private_info)),
    [CMD.sc_users_list]: unlockInterface(resolveRequest(CMD.sc_users_list)),
    [CMD.sc_get_uin_info]: unlockInterface(resolvePersonRequest(CMD.cs_get_uin_info)),
    [CMD.sc_get_contacts_list]: unlockInterface(resolveRequest(CMD.sc_get_contacts_list)),
    [CMD.sc_get_common_contacts_list]: unlockInterface(
      resolveRequest(CMD.sc_get_common_contacts_list, emit("newCommonContactList")),
    ),
    [CMD.sc_caches]: (caches) => {
      ovConst.contactsCaches = caches;
      root.$broadcast("contactSumsCame");
    },
    [CMD.sc_get_remote_uin_current_time]: ({ UINFrom, CIDFrom }) =>
      root.SendCMDToServer([
        CMD.cs_send_my_current_time,
        ovConst.SessionID,
        UINFrom,
        CIDFrom,
        ovService.formatDate(new Date(), "dd.mm.yyyy.hh.nn.ss"),
      ]),

    // The server and its services
    [CMD.sc_pong]: resolveRequest(CMD.sc_pong),
    [CMD.sc_adm_command_complete]: ({ Cmd }) => callbacks.resolve(Cmd, undefined),
    [CMD.sc_apply_client_settings]: resolveRequest(CMD.sc_apply_client_settings, emit("changeUserProfile")),
    // Options that are left out keep their values.
    [CMD.sc_common_options]: (options) => void Object.assign(ovConst.UserInfo, options),
    [CMD.sc_web_services_info]: (services) => {
      // File addresses need every alias, but some servers only send those that differ from the defaults.
      ovConst.pathAliases = { ...ovConst.pathAliases, ...services };
      tellHost(CMD.ce_web_services_info, ovConst.pathAliases);
      // The buttons depend on the rights, which may arrive later.
      if (ovConst.MyRightsSet.length) root.checkAbilityByRights("setRightsDialogs");
    },
    [CMD.sc_server_ports]: (ports) => {
      Object.assign(ovConst.UserInfo, ports);
      tellHost(CMD.ce_server_ports, ports);
    },
    [CMD.sc_change_server]: (server) =>
      send("addNewServerByConfig", [
        {
          ServHost: server.IP1,
          Port: server.Port1,
          ServName: server.ServName,
          ServPass: server.Pass,
          AltHost: server.IP2,
          AltPort: server.Port2,
          Now: server.Immediately,
        },
      ]),
    [CMD.sc_set_remote_client_current_place_id]: ({ Show, Place, ID }) => {
      if (Show) tellHost(CMD.ce_show_on_top);
      const place = places[Place]?.(ID);
      if (place) openOrOffer(root, { kind: "page", text: text("news.place"), ...place });
    },
    [CMD.sc_token_created]: (token) => {
      const waiting = callbacks.takeFirst(
        CMD.cs_create_token,
        ({ tokenWhere = token.Where, tokenType }) =>
          tokenWhere === token.Where &&
          (tokenType === undefined || token.Type === undefined || tokenType === token.Type),
      );
      if (waiting) waiting(token);
      else if (token.Where.startsWith("ftp_")) openFileArea(token.Where, token.Token);
      else console.warn(`sc_token_created: no callback, Where=${token.Where}`);
    },
    [CMD.Logs]: unlockInterface(emit("LogsChunk")),

    // Broadcasts and the bulletin board
    [CMD.sc_broadcast]: emit("onReceiveBroadcast"),
    [CMD.sc_close_broadcast_window]: () => send("closeReceiveBroadcast"),
    [CMD.sc_broadcast_read_notify]: (read) => {
      const Msg = text("broadcast.readBy", read.ID, read.ReadedCount, read.TotalCount, read.UserNick);
      send("addCustomMSG", [{ UIN: ovConst.VerlaUIN, Msg }]);
    },
    [CMD.sc_bbs_changed]: unlockInterface(() => send("receiveBBS")),

    // Files
    [CMD.sc_files_offline_exists]: (files) => {
      ovConst.offlineFiles[files.UIN] = files;
      console.log(`Offline files: ${JSON.stringify(files)}`);
    },
    [CMD.sc_files_request_transfer]: (request) => {
      send("on_file_request_transfer", [request]);
      send("showNotifyMessage", [true, text("files.offered"), request.DisplayName, false, request.UIN]);
    },
    [CMD.sc_files_transfer_accept]: emit("on_file_direct_upload_accept"),
    [CMD.sc_files_transfer_progress]: emit("on_files_transfer_progress"),
    // The host tracks the transferred files itself.
    [CMD.sc_file_internal_sended_ok_idx]: () => {},
    [CMD.sc_files_success_recieved]: () => {},
    [CMD.sc_files_transfer_deny]: stopTransfer("outgoing"),
    [CMD.sc_files_transfer_abort]: stopTransfer(),
    [CMD.sc_files_request_timeout]: stopTransfer(),
    [CMD.sc_files_transfer_request_abort]: stopTransfer("incoming"),
    // The other client can't connect to this one. Its user gets a message that says what to do instead.
    [CMD.sc_file_internal_send_idx]: ({ UIN }) => {
      const message = { UIN, Msg: text("files.firewall"), MsgType: CMD.msgType.TEXT };
      root.SendCMDToServer([CMD.cs_private_msg, ovConst.SessionID, JSON.stringify(message)]);
    },

    // Audio and video calls and conferences
    [CMD.sc_media_call]: emit("sc_media_call"),
    [CMD.sc_media_call_start_ok]: emit("sc_media_call_start_ok"),
    [CMD.sc_media_call_accept]: emit("sc_media_call_accept"),
    [CMD.sc_media_call_reject]: emit("sc_media_call_reject"),
    [CMD.sc_media_call_close]: emit("sc_media_call_close"),
    [CMD.sc_media_call_error]: emit("sc_media_call_error"),
    [CMD.sc_media_call_busy]: emit("sc_media_call_busy"),
    [CMD.sc_media_ready]: emit("sc_media_ready"),
    [CMD.sc_media_offer]: emit("sc_media_offer"),
    [CMD.sc_media_answer]: emit("sc_media_answer"),
    [CMD.sc_media_ice_candidate]: emit("sc_media_ice_candidate"),
    [CMD.sc_media_change_settings]: emit("sc_media_change_settings"),
    [CMD.sc_media_incoming_call_missed]: emit("sc_media_incoming_call_missed"),
    [CMD.sc_media_incoming_call_accepted_by_another_cid]: () => send("sc_media_incoming_call_accepted_by_another_cid"),
    [CMD.sc_media_conf]: emit("sc_media_conf"),
    [CMD.sc_media_conf_leave]: emit("media_conf_leave"),
    [CMD.sc_media_conf_user_joined]: emit("media_conf_user_joined"),
    [CMD.sc_media_conf_join]: (join) => {
      const isRequested = ({ confUID }: { confUID?: number }) =>
        join.UID === undefined || confUID === undefined || confUID === join.UID;
      callbacks.takeFirst(CMD.cs_media_conf_join, isRequested)?.(join);
    },
    [CMD.sc_media_conf_broadcast]: (broadcast) => {
      if (broadcast.scope === "webinar") send("webinar_action", [webinarAction(broadcast)]);
      else if (broadcast.cmd) send("media_conf_broadcast", [broadcast]);
    },
  } satisfies ServerHandlers;
}

/** Opens the folder of the server's file area that the token is for. */
function openFileArea(where: string, token: string): void {
  const address = ovService.createHostPath(null, ovConst.UserInfo.PortFTP, true);
  tellHost(CMD.ce_open_ftp_url, `ftp://${where}:${token}@${address}`);
}

function webinarAction(broadcast: ServerMessages[typeof CMD.sc_media_conf_broadcast]): WebinarAction {
  const { UID, UIN, CID, ver = 0, action = "", actionId = "", ts = 0, payload } = broadcast;
  const scope = "webinar";
  return { scope, ver, confUID: String(UID), action, actionId, originUIN: UIN, originCID: CID, ts, payload };
}
