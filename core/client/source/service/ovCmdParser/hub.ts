import type { HostMessages } from "../../../modules/cmd/channels.ts";
import type { OvConnect } from "../../../modules/controllers/ovConnect.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { PendingCallbacks } from "./pendingCallbacks.ts";

/** What the hub tells the usage statistics. */
export interface LoginStatistics {
  isReady(): boolean;
  loadStat(serverId: string | number | null | undefined, uin: number): void;
  setValue(name: string, value: unknown, replace?: boolean): void;
}

/** What the handlers of the hub share. */
export interface HubContext {
  root: RootScope;
  connect: Pick<OvConnect, "SendDataToServer" | "SetCallBackFunctionByCMD">;
  callbacks: PendingCallbacks;
  /** An account was just made and its own login is on the way: what becomes of the first connection is no news. */
  registered: boolean;
  statistics?: LoginStatistics | undefined;
}

/**
 * Handlers of server commands by their code. Each names the record that it expects; the server's records are loosely
 * typed, so what is in them is read with care.
 */
export type ServerHandlers = Record<string, (data: never) => void>;
export type SpecialSenders = Record<string, (...args: never[]) => void>;
export type HostHandlers = { [C in keyof HostMessages]?: (data: HostMessages[C]) => void };
