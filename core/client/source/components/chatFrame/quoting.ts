import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readDeletion } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { DraftEdit, Drafts } from "../../service/outbox/drafts.ts";
import type { MessageRelation } from "../../service/outbox/pendingMessages.ts";
import { ovConst } from "../../service/ovConst.ts";
import {
  type DrawnMessage,
  drawnMessage,
  pictureOf,
  textOf,
  titleOf,
} from "../../service/ovMessageRender/drawnMessages.ts";
import type { Conversation } from "./openDialog.ts";

/** The message that is being answered or edited. It is shown above the input. */
export interface Quoted {
  kind: keyof MessageRelation;
  index: number;
  author: string;
  text: string;
  picture: Node | undefined;
  /** The message as it was drawn when chosen. The dialog may no longer show it, or may never have. */
  message?: DrawnMessage;
  /** The unsent edit, as stored in the drafts. */
  change?: DraftEdit | undefined;
}

export interface Quoting {
  readonly quoted: Quoted | undefined;
  reply(message: DrawnMessage): void;
  edit(message: DrawnMessage): void;
  /** Resumes an unsent reply or edit without moving the focus. */
  resumeReply(message: DrawnMessage): void;
  resume(change: DraftEdit): void;
  /** Returns to the draft of a new message. An unsent edit stays in the drafts. */
  close(): void;
  /** Discards the reply or edit. */
  discard(): void;
}

/** Relates the text in the input to a message that it answers or edits, until it is sent or discarded. */
export function quoting(conversation: Conversation, drafts: Drafts): Quoting {
  const { root, input, focus, draw } = conversation;
  let quoted: Quoted | undefined;

  /** From now on, Esc discards the reply or edit, until something is opened after it, such as the main menu. */
  function begin(begun: Quoted): void {
    quoted = begun;
    const onEscape = ({ target }: KeyboardEvent) => {
      // A click on a message takes the focus from the input. From a button, the key only returns to the input.
      if (target === input || target === document.body) discard();
      focus();
    };
    const esc = { key: ovConst.keyCodes.esc, func: onEscape, lockPrev: true };
    root.hotKeyDispatcher.addPreset("QuotedMessage", [esc], document);
    draw();
  }

  function open(kind: Quoted["kind"], message: DrawnMessage): void {
    close();
    begin({ kind, index: message.index, ...summary(root, message), message });
  }

  function close(): void {
    const { dialog } = conversation;
    const wasEdit = quoted?.kind === "edit";
    if (quoted) draw();
    quoted = undefined;
    root.hotKeyDispatcher.removePreset("QuotedMessage");
    if (wasEdit && dialog) input.value = drafts.text(dialog.id);
  }

  function discard(): void {
    const { dialog } = conversation;
    if (dialog) drafts.replaceEdit(dialog.id, quoted?.change);
    close();
  }

  function resume(change: DraftEdit, message = drawnMessage(conversation.frame, change.index)): void {
    close();
    const shown = message ? summary(root, message) : { author: "", text: "", picture: undefined };
    input.value = change.text;
    begin({ kind: "edit", index: change.index, ...shown, change });
  }

  const isEditBegun = () => quoted?.kind === "edit" && input.value !== quoted.text;

  root.$on("addChatMessage", (_event, [{ MsgType, Msg }]) => {
    const { dialog, frame } = conversation;
    const isDeletion = MsgType === CMD.msgType.ADM_DELETE_MESSAGE && readDeletion(Msg)?.Idx === quoted?.index;
    // The quoted message was deleted. If it is still drawn, the deletion concerns a message with the same number in
    // another dialog.
    if (!dialog || !quoted || !isDeletion || drawnMessage(frame, quoted.index)) return;
    const written = isEditBegun() ? input.value : "";
    discard();
    if (written) drafts.prependText(dialog.id, written);
  });

  const onCleared = (id: string, all: boolean) => {
    if (all && id === conversation.dialog?.id && !isEditBegun()) close();
  };
  // Sending a message closes the reply or edit, unless the user has begun to write it.
  root.$on("messageSent", (_event, [id]) => {
    const isBegun = quoted?.kind === "edit" ? isEditBegun() : input.value !== "";
    if (id === conversation.dialog?.id && !isBegun) close();
  });
  root.$on("clearPrivateMessages", (_event, [uin, , all]) => onCleared(`UIN-${uin}`, all));
  root.$on("clearConfMessages", (_event, [uid, , all]) => onCleared(`UID-${uid}`, all));

  return {
    get quoted() {
      return quoted;
    },
    reply(message) {
      open("reply", message);
      focus();
    },
    edit(message) {
      const { dialog } = conversation;
      const begun = dialog && drafts.edits(dialog.id).find(({ index }) => index === message.index);
      if (begun) resume(begun, message);
      else {
        open("edit", message);
        input.value = textOf(message);
      }
      focus(input.value.length);
    },
    resumeReply: (message) => open("reply", message),
    resume,
    close,
    discard,
  };
}

function summary(root: RootScope, message: DrawnMessage): Pick<Quoted, "author" | "text" | "picture"> {
  return { author: root.getDisplayName(message.uin), text: titleOf(message), picture: pictureOf(message) };
}
