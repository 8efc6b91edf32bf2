import { ovConst } from "../../../source/service/ovConst.ts";
import { serverTimeoutMs } from "../../cmd/serverTimeout.ts";
import { within } from "./askHost.ts";
import type { AnswerCallback, AnswerMarks, CommandArgument, ServerAnswers } from "./commands.ts";
import type { RootScope } from "./ovComponents.ts";

interface Wait extends AnswerMarks {
  timeoutMs?: number;
  /** Stops waiting when aborted. */
  signal?: AbortSignal;
}

/** Sends a request for the current session. Resolves with `undefined` if there is no response before the timeout. */
export async function askServer<C extends keyof ServerAnswers>(
  root: Pick<RootScope, "SendCMDToServer">,
  [code, ...args]: [code: C, ...args: CommandArgument[]],
  { timeoutMs = serverTimeoutMs, signal, ...marks }: Wait = {},
): Promise<ServerAnswers[C] | undefined> {
  const { promise, resolve } = Promise.withResolvers<ServerAnswers[C] | undefined>();
  const callback: AnswerCallback<ServerAnswers[C]> = Object.assign(
    (answer: ServerAnswers[C]) => resolve(answer),
    marks,
  );
  signal?.addEventListener("abort", () => resolve(undefined));
  // The compiler can't relate the callback to the generic request code.
  (root.SendCMDToServer as (command: unknown[]) => void)([code, ovConst.SessionID, ...args, callback]);
  const answer = await within(timeoutMs, promise);
  callback.cancelled = answer === undefined;
  return answer;
}
