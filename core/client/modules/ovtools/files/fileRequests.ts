/**
 * What the server is asked about a file. Its answers carry no number, and one may get lost; but each names its file, so it
 * is never taken for that of another, and a question without an answer is asked again.
 */
import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { askServer } from "../other/askServer.ts";
import type { CommandArgument, ServerAnswers } from "../other/commands.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

const patience = 12_000;
/** It takes up to a minute until a dead line is noticed, and then some seconds to restore it. */
const attempts = 9;

/** Asks until the server says something. Once it has refused, it would only refuse again. */
export async function retryUntilAnswered<Answer>(
  root: RootScope,
  attempts: number,
  ask: () => Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  const asking = new AbortController();
  let left = attempts;
  const refused = () => {
    left = 0;
  };
  root.$on("serverRefused", refused, asking);
  try {
    let answer: Answer | undefined;
    while (left-- > 0 && !answer) answer = await ask();
    return answer;
  } finally {
    asking.abort();
  }
}

/** Nothing comes back when the server does not say. */
const ask = <C extends typeof CMD.cs_is_file_exists | typeof CMD.cs_get_image_thumbs>(
  root: RootScope,
  code: C,
  [hash, ...args]: [hash: string, ...CommandArgument[]],
): Promise<ServerAnswers[C] | undefined> =>
  retryUntilAnswered(root, attempts, () => askServer(root, [code, hash, ...args], { patience, echo: hash }));

/** Whether the server has the content already. */
export function isOnServer(
  root: RootScope,
  file: UploadOptions,
): Promise<ServerAnswers[typeof CMD.cs_is_file_exists] | undefined> {
  const { Hash = "", Type = 0, FileName = "", Where = 0, ID = 0, lastModifiedDate, fileSize = 0 } = file;
  const time = ovService.fileTimeStamp(lastModifiedDate);
  return ask(root, CMD.cs_is_file_exists, [Hash, Type, FileName, Where, ID, time, fileSize]);
}

/** A small copy of a picture, as a JPEG in base64. Without `Body` it has to be fetched by its address. */
export function fetchThumbnail(
  root: RootScope,
  hash: string,
  name: string,
  { x, y }: { x: number; y: number },
): Promise<ServerAnswers[typeof CMD.cs_get_image_thumbs] | undefined> {
  return ask(root, CMD.cs_get_image_thumbs, [hash, x, y, name]);
}
