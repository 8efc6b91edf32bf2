/**
 * Requests about files on the server. Responses have no request ID, but contain the hash of the file, so they can't be
 * mixed up. Unanswered requests are retried.
 */
import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askServer } from "../other/askServer.ts";
import type { CommandArgument, ServerAnswers } from "../other/commands.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

const timeoutMs = 12_000;
/** Enough retries for a lost connection, which takes up to a minute to be detected and some seconds to be restored. */
const maxAttempts = 9;

/**
 * Repeats a request until there is a response. Stops when the server refuses it, because a retry would be refused as
 * well.
 */
export async function retryUntilAnswered<Answer>(
  root: RootScope,
  maxAttempts: number,
  ask: () => Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  const ended = new AbortController();
  let attemptsLeft = maxAttempts;
  const refused = () => {
    attemptsLeft = 0;
  };
  root.$on("serverRefused", refused, ended);
  try {
    let answer: Answer | undefined;
    while (attemptsLeft-- > 0 && !answer) answer = await ask();
    return answer;
  } finally {
    ended.abort();
  }
}

/** Returns `undefined` if the server doesn't respond. */
const ask = <C extends typeof CMD.cs_is_file_exists | typeof CMD.cs_get_image_thumbs>(
  root: RootScope,
  code: C,
  [hash, ...args]: [hash: string, ...CommandArgument[]],
): Promise<ServerAnswers[C] | undefined> =>
  retryUntilAnswered(root, maxAttempts, () => askServer(root, [code, hash, ...args], { timeoutMs, echo: hash }));

/** Asks whether the server already has the content of the file. */
export function isOnServer(
  root: RootScope,
  file: UploadOptions,
): Promise<ServerAnswers[typeof CMD.cs_is_file_exists] | undefined> {
  const { Hash = "", Type = 0, FileName = "", Where = 0, ID = 0, lastModifiedDate, fileSize = 0 } = file;
  const time = ovService.fileTimeStamp(lastModifiedDate);
  return ask(root, CMD.cs_is_file_exists, [Hash, Type, FileName, Where, ID, time, fileSize]);
}

/** Returns a thumbnail as a JPEG in Base64. Without `Body`, it must be loaded from its URL. */
export function fetchThumbnail(
  root: RootScope,
  hash: string,
  name: string,
  { x, y }: { x: number; y: number },
): Promise<ServerAnswers[typeof CMD.cs_get_image_thumbs] | undefined> {
  return ask(root, CMD.cs_get_image_thumbs, [hash, x, y, name]);
}
