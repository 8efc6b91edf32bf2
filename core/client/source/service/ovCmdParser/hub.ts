import type { HostMessages } from "../../../modules/cmd/channels.ts";
import type { OvConnect } from "../../../modules/controllers/ovConnect.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { PendingCallbacks } from "./pendingCallbacks.ts";

/** What the hub tells the usage statistics. */
export interface LoginStatistics {
  isReady(): boolean;
  loadStat(serverId: string | number | null | undefined, uin: number): void;
}

/** What the handlers of the hub share. */
export interface HubContext {
  root: RootScope;
  connect: Pick<OvConnect, "SendDataToServer" | "SetCallBackFunctionByCMD">;
  callbacks: PendingCallbacks;
  statistics?: LoginStatistics | undefined;
}

/** What the server's commands mean to the page. */
export type ServerHandlers = { [C in keyof ServerMessages]?: (message: ServerMessages[C]) => void };
export type SpecialSenders = Record<string, (...args: never[]) => void>;
export type HostHandlers = { [C in keyof HostMessages]?: (data: HostMessages[C]) => void };
