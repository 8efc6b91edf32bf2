import { CMD } from "../../../modules/cmd/cmd.ts";
import type { OvConnect } from "../../../modules/controllers/ovConnect.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { isServerThere } from "../../service/isServerThere.ts";
import type { OvCmdParser } from "../../service/ovCmdParser/index.ts";
import { ovConst } from "../../service/ovConst.ts";
import { session } from "../../service/session.ts";

interface KeepAliveParts {
  connect: Pick<OvConnect, "StartPingTimer" | "StopPingTimer">;
  hub: Pick<OvCmdParser, "runCmd" | "forgetServerRequests">;
  statistics?: { saveStat(serverId: string | null, uin: number): void } | undefined;
}

/**
 * Limits the delay from the settings, which may come from the server: `setTimeout` fires at once if its delay is too
 * large.
 */
const maxReconnectDelayMs = 3_600_000;

/** Keeps the session alive with pings, and reconnects when it was lost. Returns a function that stops reconnecting. */
export function keepAlive(root: RootScope, { connect, hub, statistics }: KeepAliveParts): () => void {
  let reconnectTimer: ReturnType<typeof setTimeout> | undefined;

  function onStop(): void {
    hub.forgetServerRequests();
    // The server may keep the connection open, and would send this user's messages to the next user who logs in.
    tellHost(CMD.ce_drop_connect);
    root.$broadcast("disableGlobalHotKeys");
  }

  const onError = () => hub.runCmd(false, [CMD.sc_drop_connect, {}]);

  function reconnect(): void {
    reconnectTimer = undefined;
    console.log("Reconnect!");
    root.$broadcast("clearConfOnReconnect");
    repeatLogin(root);
  }

  root.$on("StartPingTimer", () => void connect.StartPingTimer(ovConst.PingInterval, { onError, onStop }));
  root.$on("StopPingTimer", () => {
    if (ovConst.LoggedIn) statistics?.saveStat(ovConst.ServerInfo.ID, ovConst.UserInfo.UIN);
    connect.StopPingTimer();
  });
  root.$on("ReconnectLoop", () => {
    if (session.phase !== "lost" || root.systemSuspened) return;
    const wanted = Number(ovConst.ClientSettings.NetworkReconnectTime) * 1000;
    reconnectTimer ??= setTimeout(
      reconnect,
      wanted > 0 ? Math.min(wanted, maxReconnectDelayMs) : ovConst.reconnectTime,
    );
  });
  // While the network was away, the server may have dropped the connection. The regular pings would notice that up to 30
  // seconds later.
  globalThis.addEventListener?.("online", () => {
    if (session.id) void isServerThere(root);
  });
  return () => {
    clearTimeout(reconnectTimer);
    reconnectTimer = undefined;
  };
}

/** Logs in again with the last credentials. */
export function repeatLogin(root: RootScope): void {
  const { login, pwd, servPwd, rm } = ovConst.LoginInfo;
  root.SendCMDToServer([ovConst.lockInterface, CMD.Login, login, pwd, servPwd, rm]);
}
