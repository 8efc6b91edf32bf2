import { CMD } from "../../../modules/cmd/cmd.ts";
import type { AnswerCallback } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import { awaitResult, isAwaiting } from "../../ui/keyboardFocus.ts";

interface NewConference {
  name: string;
  topic?: string;
  password?: string;
  /** One of `confType`. */
  kind?: number;
  /** IDs of the first members. */
  uins?: number[];
}

/** Asks the server to create a conference, and opens it. */
export function makeConference(
  root: RootScope,
  { name, topic = "", password = "", kind = CMD.confType.STANDARD, uins = [] }: NewConference,
  onCreated = () => {},
): void {
  const answer: AnswerCallback<ServerMessages[typeof CMD.sc_join_txt_channel]> = ({ UID }) => {
    // If the user has moved on to something else, they find the conference in their list.
    if (!isAwaiting()) return;
    onCreated();
    if (UID) root.$broadcast("OpenConf", [UID, password]);
  };
  answer.confName = name;
  const { SessionID, lockInterface } = ovConst;
  const about = [name, topic, password, kind, uins.join()];
  awaitResult();
  root.SendCMDToServer([lockInterface, CMD.cs_create_txt_channel, SessionID, ...about, answer]);
}
