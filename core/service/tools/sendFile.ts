import { setTimeout as wait } from "node:timers/promises";
import type { HashedFile } from "../../client/modules/cmd/channelRecords.ts";
import { serverTimeoutMs } from "../../client/modules/cmd/serverTimeout.ts";
import { error, info, messageOf } from "../quorlConsole.ts";
import { postEmpty, postFile, UnreadableFile } from "./postFile.ts";
import { cancelUrl, readReply, sendChunks, type UploadKeys, UploadRefusal, uploadUrl } from "./uploadProtocol.ts";

/** "block" sends a file in chunks, each of which is repeated when it is lost; every other mode sends it in one piece. */
export type UploadMode = string | undefined;

/** The login that files are sent with; nothing while nobody is logged in, also for a moment after a lost connection. */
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

const busyPause = 500;
/** How long a lost connection may take to come back, in milliseconds. */
const patience = 60_000;

/**
 * Sends a file to the server's file service. A session may end meanwhile, because the client has lost its server for a
 * moment: the file then goes on with the user's next one.
 */
export async function sendFile(
  session: GetSession,
  file: HashedFile,
  mode: UploadMode,
  options: SendOptions,
): Promise<void> {
  for (let login = await restoredUpload(session, options.signal); ; ) {
    if (!login) throw new Error("session is not ready");
    const { server, keys } = login;
    const isNext = (other?: UploadSession) => other?.keys.uin === keys.uin && other.keys.sid !== keys.sid;
    const dead = new AbortController();
    let lastProgress = Date.now();
    const watch = setInterval(() => {
      if (!isNext(session())) lastProgress = Date.now();
      // It stands still although the next login has worked: its own connection is dead.
      else if (Date.now() - lastProgress > serverTimeoutMs) dead.abort();
    }, 1000);
    const onProgress = (done: number): void => {
      lastProgress = Date.now();
      options.onProgress(done);
    };
    const signal = AbortSignal.any([options.signal, dead.signal]);
    try {
      await sendTo(uploadUrl(server, keys, file.hash), file, mode, { signal, onProgress });
      return;
    } catch (failure) {
      if (!isForbidden(failure) && !dead.signal.aborted) throw failure;
      login = await restoredUpload(session, options.signal);
      if (!isNext(login)) throw failure;
      info(`[UPLOADING] The session has ended; ${file.path} is sent in the next one`);
    } finally {
      clearInterval(watch);
    }
  }
}

/** The present login, or the one that follows a lost connection. */
export async function restoredUpload(session: GetSession, signal: AbortSignal): Promise<UploadSession | undefined> {
  for (const limit = Date.now() + patience; !session() && Date.now() < limit; ) await wait(500, undefined, { signal });
  return session();
}

/** The logins of one user. Whoever logs in after him neither sends nor fetches what he has begun. */
export function loginsOfOne(session: GetSession): GetSession {
  let user = session()?.keys.uin;
  return () => {
    const login = session();
    // The connection may have been lost when it began.
    user ??= login?.keys.uin;
    return login?.keys.uin === user ? login : undefined;
  };
}

/** An upload that fails is cancelled on the server, unless that may be just about to keep the file. */
async function sendTo(url: string, file: HashedFile, mode: UploadMode, options: SendOptions): Promise<void> {
  const { signal, onProgress } = options;
  let isSent = false;
  const send = async (url: string, range: [start: number, end: number]): Promise<number | undefined> => {
    const answer = await postFile(url, file, range, { signal, onProgress: (sent) => onProgress(range[0] + sent) });
    const { isRefused, received } = readReply(answer.body);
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
  } catch (failure) {
    const isOver = isForbidden(failure) || (mode !== "block" && isSent);
    if (signal.aborted || !isOver) void cancel(url);
    throw failure;
  }
}

/** The session has ended, or what the server holds under this hash is somebody else's. */
const isForbidden = (failure: unknown): boolean => failure instanceof UploadRefusal && failure.status === 403;
const isFinal = (failure: unknown): boolean => failure instanceof UnreadableFile || isForbidden(failure);

/** Tells the server to forget what it holds of an upload. Whatever comes of it, the upload has ended. */
async function cancel(url: string): Promise<void> {
  try {
    let status = await postEmpty(cancelUrl(url));
    if (status === 409) {
      // A chunk is just being written.
      await wait(busyPause);
      status = await postEmpty(cancelUrl(url));
    }
    if (status !== 200) info(`[UPLOADING] The server has not confirmed the cancel: ${status}`);
  } catch (failure) {
    info(`[UPLOADING] The cancel did not reach the server: ${messageOf(failure)}`);
  }
}
