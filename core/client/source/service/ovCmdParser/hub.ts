import type { HostMessages } from "../../../modules/cmd/channels.ts";
import type { OvConnect } from "../../../modules/controllers/ovConnect.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { responseOf, ServerMessages } from "../serverMessages/index.ts";
import type { PendingCallbacks } from "./pendingCallbacks.ts";

/** The part of the usage statistics that the hub needs. */
export interface LoginStatistics {
  isReady(): boolean;
  loadStat(serverId: string | number | null | undefined, uin: number): void;
}

/** Shared by the handlers of the hub. */
export interface HubContext {
  root: RootScope;
  connect: Pick<OvConnect, "SendDataToServer" | "SetCallBackFunctionByCMD">;
  callbacks: PendingCallbacks;
  statistics?: LoginStatistics | undefined;
}

export type ServerHandlers = { [C in keyof ServerMessages]?: (message: ServerMessages[C]) => void };
type ResponseCode = (typeof responseOf)[keyof typeof responseOf];
/** Only responses can do without a handler. */
export type AllServerHandlers = ServerHandlers & Record<Exclude<keyof ServerMessages, ResponseCode>, unknown>;
export type SpecialSenders = Record<string, (...args: never[]) => void>;
export type HostHandlers = { [C in keyof HostMessages]?: (data: HostMessages[C]) => void };
