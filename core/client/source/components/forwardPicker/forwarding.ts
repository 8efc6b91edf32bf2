import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { authorOf, type ChatMessageRecord, dialogOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import { withReturns } from "../../service/outbox/bodies.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import type { ForwardRequest } from "./index.ts";
import type { Target } from "./targets.ts";

/** The server's numbers for a message that it did not forward; it tells the user why. */
const refusals = [412, 413, 414, 415, 416];
const patience = 30_000;

/** The draft that holds the comment until the message has been forwarded, whatever happens to the window or the program. */
export const commentDraft = (dialog: string) => `${dialog}-forward`;

interface Forwarded {
  /** The dialogs from which it has not come back. */
  missing: Set<string>;
  end(hasArrived: boolean): void;
}

/**
 * Has the server forward a message with the user's comment. It doesn't answer, but its copies come back as all messages
 * do: only then the comment is gone for good.
 */
export function forwarding(root: RootScope): (request: ForwardRequest, targets: Target[], comment: string) => void {
  /** The server takes them one after the other. */
  const onTheirWay: Forwarded[] = [];

  function arrived(message: ChatMessageRecord): void {
    if (message.MsgType !== CMD.msgType.FORWARD || !ovService.IM(authorOf(message))) return;
    const found = onTheirWay.find(({ missing }) => missing.delete(dialogOf(message)));
    if (found && !found.missing.size) found.end(true);
  }
  root.$on("OnPrivateMessage", (_event, [message]) => arrived(message));
  root.$on("OnConfMessage", (_event, [message]) => arrived(message));
  for (const refusal of refusals) {
    root.ErrorActions[refusal] = () => {
      onTheirWay[0]?.end(false);
      return undefined;
    };
  }

  return ({ dialog, index, drafts }, targets, comment) => {
    const { type, id } = readDialogId(dialog) ?? {};
    const whereOf = (isConference: boolean) => CMD.whereType[isConference ? "CONFERENCE" : "PRIVATE"];
    const order = {
      Place: whereOf(type === "UID"),
      ID: id ?? 0,
      IDList: String(index),
      Comment: withReturns(comment),
      To: targets.map(({ isConference, number }) => ({ Place: whereOf(isConference), ID: number })),
    };
    root.SendCMDToServer([CMD.cs_make_forward, ovConst.SessionID, JSON.stringify(order)]);
    drafts.keep(commentDraft(dialog), comment);
    // What the user was writing is sent with it, unless he has put something else in its place.
    const draft = drafts.text(dialog);
    if (draft && comment.includes(draft.trim())) drafts.takeOut(dialog, draft);

    const timer = setTimeout(() => {
      forwarded.end(false);
      toast(text("forward.unknown"), "error");
    }, patience);
    const forwarded: Forwarded = {
      missing: new Set(targets.map((target) => target.id)),
      end(hasArrived) {
        clearTimeout(timer);
        onTheirWay.splice(onTheirWay.indexOf(forwarded), 1);
        drafts.keep(commentDraft(dialog), "");
        if (!hasArrived && comment) drafts.putBefore(dialog, comment);
        if (hasArrived && targets.length > 1) toast(ovService.myReplace(ovService.Lang(990), [targets.length], "%d"));
      },
    };
    onTheirWay.push(forwarded);
  };
}
