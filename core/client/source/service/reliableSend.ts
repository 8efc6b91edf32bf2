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

/** Commands that the server may not have read yet, oldest first. */
const unread = new Set<{ root: RootScope; send: () => void; user: string; session: string }>();

/**
 * Sends a command that has no response, and resends it after the next login if the connection was lost before the
 * server confirmed that it has read it. The server may get the command twice, so this is only for commands where a
 * duplicate does less harm than a loss. If necessary, `send` can check whether the first one has arrived.
 */
export function sendReliably(root: RootScope, send: () => void): void {
  // A lost command must not overtake this one, which may replace it.
  resendLost();
  transmit(root, send);
}

function transmit(root: RootScope, send: () => void): void {
  // During a login, the server doesn't accept it yet.
  const session = ovConst.LoggedIn ? ovConst.SessionID : "";
  const command = { root, send, user: userKey(), session };
  unread.add(command);
  const forget = () => void unread.delete(command);
  // Some servers don't answer the ping below. Two timeouts in a row, because after a sleep of the computer the first
  // one fires at once, before the lost connection has been detected.
  const stopWaiting = () => ovConst.LoggedIn && forget();
  setTimeout(() => setTimeout(stopWaiting, ackTimeoutMs), ackTimeoutMs);
  send();
  // The server reads commands in order, so its pong acknowledges everything before it.
  if (session) root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, forget]);
}

function resendLost(): void {
  if (!ovConst.LoggedIn) return;
  // A copy, because sending adds to the list.
  for (const command of [...unread]) {
    if (command.session === ovConst.SessionID) continue;
    unread.delete(command);
    if (command.user === userKey()) transmit(command.root, command.send);
  }
}
ovComponents.root.$on("restoreMessage", resendLost);

/** Calls `act` if the server refuses something shortly after. For requests that get a response only when they fail. */
export function onServerRefusal(root: RootScope, act: () => void): void {
  root.$on("serverRefused", act, { signal: AbortSignal.timeout(refusalWindowMs) });
}
