import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readDeletion } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { DraftEdit, Drafts } from "../../service/outbox/drafts.ts";
import type { MessageRelation } from "../../service/outbox/pendingMessages.ts";
import {
  type DrawnMessage,
  drawnMessage,
  pictureOf,
  textOf,
  titleOf,
} from "../../service/ovMessageRender/drawnMessages.ts";
import type { Conversation } from "./openDialog.ts";

/** The message above the input that is answered or changed. */
export interface Quoted {
  kind: keyof MessageRelation;
  index: number;
  author: string;
  text: string;
  picture: Node | undefined;
  /** As it was drawn: the dialog may not show it any more, or never have. */
  message?: DrawnMessage;
  /** What has been written on the change so far, as the drafts have it. */
  change?: DraftEdit | undefined;
}

export interface Quoting {
  readonly quoted: Quoted | undefined;
  reply(message: DrawnMessage): void;
  edit(message: DrawnMessage): void;
  /** Goes on with an answer, or with a change, that was not sent. The focus stays where it is. */
  resumeReply(message: DrawnMessage): void;
  resume(change: DraftEdit): void;
  /** Back to a new message, whose draft stands in the input again. What was written on a change waits. */
  close(): void;
  /** The user wants none of it. */
  giveUp(): void;
}

/** What is written answers a message, or takes its place, until it is sent or given up. */
export function quoting(conversation: Conversation, drafts: Drafts): Quoting {
  const { root, input, focus, draw } = conversation;
  let quoted: Quoted | undefined;

  function open(kind: Quoted["kind"], message: DrawnMessage): void {
    close();
    quoted = { kind, index: message.index, ...summary(root, message), message };
    draw();
  }

  function close(): void {
    const { dialog } = conversation;
    const wasEdit = quoted?.kind === "edit";
    if (quoted) draw();
    quoted = undefined;
    if (wasEdit && dialog) input.value = drafts.text(dialog.id);
  }

  function giveUp(): void {
    const { dialog } = conversation;
    if (dialog) drafts.replaceEdit(dialog.id, quoted?.change);
    close();
  }

  function resume(change: DraftEdit, message = drawnMessage(conversation.frame, change.index)): void {
    close();
    const shown = message ? summary(root, message) : { author: "", text: "", picture: undefined };
    quoted = { kind: "edit", index: change.index, ...shown, change };
    input.value = change.text;
    draw();
  }

  const isChanging = () => quoted?.kind === "edit" && input.value !== quoted.text;

  // A click on a message takes the focus from the input: the key then goes to the body.
  document.body.addEventListener("keydown", (event) => {
    const isMeant = event.target === input || event.target === document.body;
    // Open smileys take the key first.
    if (event.key !== "Escape" || !quoted || !isMeant || document.getElementById("smilesWindow")) return;
    // Further out, the key hides the window.
    event.stopPropagation();
    giveUp();
    focus();
  });
  root.$on("addChatMessage", (_event, [{ MsgType, Msg }]) => {
    const { dialog, frame } = conversation;
    const isDeletion = MsgType === CMD.msgType.ADM_DELETE_MESSAGE && readDeletion(Msg)?.Idx === quoted?.index;
    // Nobody quotes what was taken back. The same number may stand in another dialog.
    if (!dialog || !quoted || !isDeletion || drawnMessage(frame, quoted.index)) return;
    const written = isChanging() ? input.value : "";
    giveUp();
    if (written) drafts.prependText(dialog.id, written);
  });

  const cleared = (id: string, all: boolean) => {
    if (all && id === conversation.dialog?.id && !isChanging()) close();
  };
  // An answer or a change that nobody has begun to write ends with it.
  root.$on("messageSent", (_event, [id]) => {
    const isBegun = quoted?.kind === "edit" ? isChanging() : input.value !== "";
    if (id === conversation.dialog?.id && !isBegun) close();
  });
  root.$on("clearPrivateMessages", (_event, [uin, , all]) => cleared(`UIN-${uin}`, all));
  root.$on("clearConfMessages", (_event, [uid, , all]) => cleared(`UID-${uid}`, all));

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
    giveUp,
  };
}

function summary(root: RootScope, message: DrawnMessage): Pick<Quoted, "author" | "text" | "picture"> {
  return { author: root.getDisplayName(message.uin), text: titleOf(message), picture: pictureOf(message) };
}
