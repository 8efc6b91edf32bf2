import { setTimeout as wait } from "node:timers/promises";
import type { HashedFile } from "../../client/modules/cmd/channelRecords.ts";
import { serverTimeoutMs } from "../../client/modules/cmd/serverTimeout.ts";
import { error, info, messageOf } from "../quorlConsole.ts";
import { postEmpty, postFile, UnreadableFile } from "./postFile.ts";
import { cancelUrl, readReply, sendChunks, type UploadKeys, UploadRefusal, uploadUrl } from "./uploadProtocol.ts";

/** "block" sends a file in chunks and retries each one that is lost; every other mode sends it in one piece. */
export type UploadMode = string | undefined;

/** Returns the current session, or undefined if the user isn't logged in, for example during a reconnect. */
export type GetSession = () => UploadSession | undefined;
interface UploadSession {
  /** "http://10.0.0.1:8080" */
  server: string;
  keys: UploadKeys;
}

export interface SendOptions {
  signal: AbortSignal;
  onProgress(done: number): void;
}

const cancelRetryDelayMs = 500;
/** How long a reconnect may take. */
const reconnectTimeoutMs = 60_000;

/**
 * Sends a file to the server's file service. If the client reconnects meanwhile, the old session becomes invalid, and
 * the file is sent in the user's next one. Returns whether the server has confirmed the file. Otherwise the response
 * may be the login page of a hotel's network, so ask the chat server whether it has the file.
 */
export async function sendFile(
  session: GetSession,
  file: HashedFile,
  mode: UploadMode,
  options: SendOptions,
): Promise<boolean> {
  for (let login = await waitForSession(session, options.signal); ; ) {
    if (!login) throw new Error("session is not ready");
    const { server, keys } = login;
    const isNext = (other?: UploadSession) => other?.keys.uin === keys.uin && other.keys.sid !== keys.sid;
    const stalled = new AbortController();
    let lastProgress = Date.now();
    const watch = setInterval(() => {
      if (!isNext(session())) lastProgress = Date.now();
      // No progress although the client has reconnected: this upload's own connection is dead.
      else if (Date.now() - lastProgress > serverTimeoutMs) stalled.abort();
    }, 1000);
    const onProgress = (done: number): void => {
      lastProgress = Date.now();
      options.onProgress(done);
    };
    const signal = AbortSignal.any([options.signal, stalled.signal]);
    try {
      return await sendTo(uploadUrl(server, keys, file.hash), file, mode, { signal, onProgress });
    } catch (failure) {
      if (!isForbidden(failure) && !stalled.signal.aborted) throw failure;
      login = await waitForSession(session, options.signal);
      if (!isNext(login)) throw failure;
      info(`[UPLOADING] The session has ended; ${file.path} is sent in the next one`);
    } finally {
      clearInterval(watch);
    }
  }
}

/** Returns the current session. During a reconnect it waits for the next one. */
export async function waitForSession(session: GetSession, signal: AbortSignal): Promise<UploadSession | undefined> {
  for (const limit = Date.now() + reconnectTimeoutMs; !session() && Date.now() < limit; )
    await wait(500, undefined, { signal });
  return session();
}

/**
 * Returns only sessions of the user who is logged in now. A user who logs in later must not continue this user's
 * transfers.
 */
export function sessionsOfCurrentUser(session: GetSession): GetSession {
  let user = session()?.keys.uin;
  return () => {
    const login = session();
    // There may have been no connection at the start, so the first session decides.
    user ??= login?.keys.uin;
    return login?.keys.uin === user ? login : undefined;
  };
}

/** Cancels a failed upload on the server, unless the server may have received it completely. */
async function sendTo(url: string, file: HashedFile, mode: UploadMode, options: SendOptions): Promise<boolean> {
  const { signal, onProgress } = options;
  let [isSent, isConfirmed] = [false, false];
  const send = async (url: string, range: [start: number, end: number]): Promise<number | undefined> => {
    const answer = await postFile(url, file, range, { signal, onProgress: (sent) => onProgress(range[0] + sent) });
    const { isRefused, received, isOwn } = readReply(answer.body);
    isConfirmed = isOwn && answer.status < 300;
    if (answer.status < 400 && !isRefused) return received;
    error(`[UPLOADING] The server refuses: ${answer.status} ${answer.body.slice(0, 200)}`);
    isSent = answer.isSent;
    throw new UploadRefusal(answer.status, answer.body);
  };
  try {
    if (mode === "block") {
      await sendChunks(url, file.size, { signal, send, isFinal, onProgress });
    } else {
      await send(url, [0, file.size]);
    }
    return isConfirmed;
  } catch (failure) {
    const isOver = isForbidden(failure) || (mode !== "block" && isSent);
    if (signal.aborted || !isOver) void cancel(url);
    throw failure;
  }
}

/** The session has ended, or the upload with this hash belongs to another user. */
const isForbidden = (failure: unknown): boolean => failure instanceof UploadRefusal && failure.status === 403;
const isFinal = (failure: unknown): boolean => failure instanceof UnreadableFile || isForbidden(failure);

/** Asks the server to drop an incomplete upload. Errors are only logged. */
async function cancel(url: string): Promise<void> {
  try {
    let status = await postEmpty(cancelUrl(url));
    if (status === 409) {
      // The server is still writing a chunk.
      await wait(cancelRetryDelayMs);
      status = await postEmpty(cancelUrl(url));
    }
    if (status !== 200) info(`[UPLOADING] The server has not confirmed the cancel: ${status}`);
  } catch (failure) {
    info(`[UPLOADING] The cancel did not reach the server: ${messageOf(failure)}`);
  }
}
