import { CMD } from "../../modules/cmd/cmd.ts";
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../modules/ovtools/other/ovStorage.ts";
import { ovConst } from "./ovConst.ts";

/** A line is known to be lost by then. */
const ackTimeoutMs = 120_000;

/** The server has answered an order by then, or won't. In milliseconds. */
const duplicateWindowMs = 20_000;
/** What the server refuses so soon after an order is that order: it doesn't say which. In milliseconds. */
const refusalWindowMs = 5000;
/** What was ordered last, by what it was ordered for. */
const lastRequests = new Map<string, { order: string; time: number }>();

/**
 * Whether this is what was last ordered for the same thing. On a slow line nothing happens at first, and people click
 * again.
 */
export function isDuplicateRequest(thing: string, ...parts: (string | number)[]): boolean {
  const order = parts.join();
  const before = lastRequests.get(thing);
  if (order === before?.order && performance.now() - before.time < duplicateWindowMs) return true;
  lastRequests.set(thing, { order, time: performance.now() });
  return false;
}

/**
 * Sends what has no answer of its own, and sends it again after the next login if the connection was lost before the server
 * had it. So it is for what may arrive twice: a state, a reaction, a deletion.
 */
export function sendReliably(root: RootScope, say: () => void): void {
  const user = userKey();
  const acknowledged = new AbortController();
  const resend = () => {
    acknowledged.abort();
    if (userKey() === user) sendReliably(root, say);
  };
  root.$on("restoreMessage", resend, { signal: acknowledged.signal });
  // Not every server answers the question below. A sleep of the computer ends the first wait at once, before anybody knows
  // that it has cost the connection.
  const stopWaiting = () => ovConst.LoggedIn && acknowledged.abort();
  setTimeout(() => setTimeout(stopWaiting, ackTimeoutMs), ackTimeoutMs);
  say();
  // The server reads in order: with this answer it has read what came before.
  root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, () => acknowledged.abort()]);
}

/** For an order that has no answer unless the server refuses it. */
export function onServerRefusal(root: RootScope, act: () => void): void {
  root.$on("serverRefused", act, { signal: AbortSignal.timeout(refusalWindowMs) });
}
