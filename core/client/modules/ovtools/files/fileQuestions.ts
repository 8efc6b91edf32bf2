/**
 * What the server is asked about a file. Its answers carry no number, and one may get lost; but each names its file, so it
 * is never taken for that of another, and a question without an answer is asked again.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { UploadOptions } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import type { CommandArgument, ServerAnswers } from "../other/commands.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";

const patience = 12_000;
const attempts = 4;

type Question = typeof CMD.cs_is_file_exists | typeof CMD.cs_get_image_thumbs;

/** Gives the function that asks: nothing comes back when the server does not say. */
function questions<Q extends Question>(code: Q) {
  type Answer = ServerAnswers[Q];
  const waiting = new Map<string, ((answer: Answer) => void)[]>();

  function take(answer: Answer): void {
    const takers = waiting.get(answer.Hash) ?? [];
    waiting.delete(answer.Hash);
    for (const taker of takers) taker(answer);
  }

  const ask = (root: RootScope, Hash: string, args: CommandArgument[]) =>
    new Promise<Answer | undefined>((resolve) => {
      const timer = setTimeout(resolve, patience, undefined);
      const taker = (answer: Answer) => {
        clearTimeout(timer);
        resolve(answer);
      };
      waiting.set(Hash, [...(waiting.get(Hash) ?? []), taker]);
      // Which of the answers it is, the compiler can't tell here.
      (root.SendCMDToServer as (command: unknown[]) => void)([code, ovConst.SessionID, Hash, ...args, take]);
    });

  return async (root: RootScope, Hash: string, args: CommandArgument[]): Promise<Answer | undefined> => {
    const end = new AbortController();
    let isRefused = false;
    const refused = () => {
      isRefused = true;
    };
    // Asked again, the server would only tell the same error again.
    root.$on("serverRefused", refused, { signal: end.signal });
    try {
      for (let attempt = 0; attempt < attempts && !isRefused; attempt++) {
        const answer = await ask(root, Hash, args);
        if (answer) return answer;
      }
      return undefined;
    } finally {
      end.abort();
    }
  };
}

const askExists = questions(CMD.cs_is_file_exists);

/** Whether the server has the content already. */
export function askIsThere(root: RootScope, file: UploadOptions): ReturnType<typeof askExists> {
  const { Hash = "", Type = 0, FileName = "", Where = 0, ID = 0, lastModifiedDate, fileSize = 0 } = file;
  return askExists(root, Hash, [Type, FileName, Where, ID, ovService.fileTimeStamp(lastModifiedDate), fileSize]);
}

const askThumbs = questions(CMD.cs_get_image_thumbs);

/** A small copy of a picture, as a JPEG in base64. Without `Body` it has to be fetched by its address. */
export function askThumbnail(
  root: RootScope,
  Hash: string,
  name: string,
  { x, y }: { x: number; y: number },
): ReturnType<typeof askThumbs> {
  return askThumbs(root, Hash, [x, y, name]);
}
