import { ovConst } from "../../service/ovConst.ts";
import { drawnMessage } from "../../service/ovMessageRender/drawnMessages.ts";
import type { Drafts } from "./drafts.ts";
import type { Conversation } from "./openDialog.ts";
import type { Quoting } from "./quoting.ts";
import type { Sent, SentTexts } from "./sentTexts.ts";

interface Parts {
  sent: SentTexts;
  drafts: Drafts;
  quotes: Quoting;
}

/**
 * What was sent while the connection was already lost comes back into the input of its dialog. That waits until the server
 * has told all that was missed: the text may have arrived, and only the news of it not. Answers the check of a dialog that
 * was opened.
 */
export function returnLostTexts(conversation: Conversation, { sent, drafts, quotes }: Parts): () => void {
  const { root, input } = conversation;
  /** The session in which the models are up to date again. */
  let restored = "";

  function giveBack(): void {
    const { dialog } = conversation;
    const lost = dialog ? sent.takeLost(dialog.id, ovConst.SessionID) : [];
    const [first] = lost;
    if (!dialog || !first) return;
    if (lost.length === 1) resume(first);
    input.value = joined(lost, first.edit ? "" : input.value);
    if (!first.edit) drafts.keep(dialog.id, input.value);
    conversation.focus(input.value.length);
  }

  /** It answers the same message, or changes it, as before. */
  function resume({ reply, edit }: Sent): void {
    const message = drawnMessage(conversation.frame, reply ?? edit ?? 0);
    if (message) quotes[edit ? "edit" : "reply"](message);
  }

  root.$on("restoreMessage", () => {
    restored = ovConst.SessionID;
    giveBack();
  });
  addEventListener("beforeunload", () => {
    for (const [dialogId, lost] of sent.onTheWay) {
      if (lost.length) drafts.find(dialogId, (draft) => drafts.keep(dialogId, joined(lost, draft)));
    }
    drafts.saveAll();
  });

  return () => {
    const { dialog } = conversation;
    if (!dialog || restored !== ovConst.SessionID || !sent.onTheWay.get(dialog.id)?.length) return;
    root.$broadcast("afterHistory", [
      dialog.number,
      dialog.isConference ? "UID" : "UIN",
      () => conversation.dialog === dialog && giveBack(),
    ]);
  };
}

function joined(lost: readonly Sent[], rest: string): string {
  return [...lost.map(({ text }) => text), rest].filter(Boolean).join("\n");
}
