import { ovConst } from "../../../source/service/ovConst.ts";
import { serverTimeoutMs } from "../../cmd/serverTimeout.ts";
import { within } from "./askHost.ts";
import type { AnswerCallback, AnswerMarks, CommandArgument, ServerAnswers } from "./commands.ts";
import type { RootScope } from "./ovComponents.ts";

interface Wait extends AnswerMarks {
  /** In milliseconds. */
  patience?: number;
  /** Ends the wait before its time. */
  signal?: AbortSignal;
}

/** Asks the server something about this session. Nothing comes back when it does not say, or too late. */
export async function askServer<C extends keyof ServerAnswers>(
  root: Pick<RootScope, "SendCMDToServer">,
  [code, ...args]: [code: C, ...args: CommandArgument[]],
  { patience = serverTimeoutMs, signal, ...marks }: Wait = {},
): Promise<ServerAnswers[C] | undefined> {
  const { promise, resolve } = Promise.withResolvers<ServerAnswers[C] | undefined>();
  const take: AnswerCallback<ServerAnswers[C]> = Object.assign((answer: ServerAnswers[C]) => resolve(answer), marks);
  signal?.addEventListener("abort", () => resolve(undefined));
  // Which of the answers it is, the compiler can't tell here.
  (root.SendCMDToServer as (command: unknown[]) => void)([code, ovConst.SessionID, ...args, take]);
  const answer = await within(patience, promise);
  take.cancelled = answer === undefined;
  return answer;
}
