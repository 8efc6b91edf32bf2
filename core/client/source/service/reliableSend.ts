import { CMD } from "../../modules/cmd/cmd.ts";
import { ovComponents, type RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../modules/ovtools/other/ovStorage.ts";
import { ovConst } from "./ovConst.ts";

/** By then a lost connection has been detected. */
const ackTimeoutMs = 120_000;

/** How long an identical request is taken for an impatient click. The server answers sooner, or not at all. */
const duplicateWindowMs = 20_000;
/** How long an error of the server is taken for the refusal of a request: errors don't name the request. */
const refusalWindowMs = 5000;
/** The latest request for each target. */
const lastRequests = new Map<string, { request: string; time: number }>();

/**
 * Whether the same request for `target` was sent a moment ago. On a slow connection people click again because nothing
 * happens at first.
 */
export function isDuplicateRequest(target: string, ...parts: (string | number)[]): boolean {
  const request = parts.join();
  const latest = lastRequests.get(target);
  if (request === latest?.request && performance.now() - latest.time < duplicateWindowMs) return true;
  lastRequests.set(target, { request, time: performance.now() });
  return false;
}

// After a refusal the user may try the same again.
ovComponents.root.$on("serverRefused", () => lastRequests.clear());

/**
 * Sends a command that has no response, and resends it after the next login if the connection was lost before the
 * server read it. Only for idempotent commands, such as a state, a reaction or a deletion.
 */
export function sendReliably(root: RootScope, send: () => void): void {
  const user = userKey();
  const acknowledged = new AbortController();
  const resend = () => {
    acknowledged.abort();
    if (userKey() === user) sendReliably(root, send);
  };
  root.$on("restoreMessage", resend, { signal: acknowledged.signal });
  // Some servers don't answer the ping below. Two timeouts in a row, because after a sleep of the computer the first
  // one fires at once, before the lost connection has been detected.
  const stopWaiting = () => ovConst.LoggedIn && acknowledged.abort();
  setTimeout(() => setTimeout(stopWaiting, ackTimeoutMs), ackTimeoutMs);
  send();
  // The server reads commands in order, so its pong acknowledges everything before it.
  root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, () => acknowledged.abort()]);
}

/** Calls `act` if the server refuses something shortly after. For requests that get a response only when they fail. */
export function onServerRefusal(root: RootScope, act: () => void): void {
  root.$on("serverRefused", act, { signal: AbortSignal.timeout(refusalWindowMs) });
}
