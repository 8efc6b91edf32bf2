import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type DrawnMessage, drawnMessage, textOf } from "../../service/ovMessageRender/drawnMessages.ts";
import type { Conversation } from "./openDialog.ts";
import type { Manner } from "./sentTexts.ts";

/** The message above the input that is answered or changed. */
export interface Quoted {
  kind: keyof Manner;
  index: number;
  author: string;
  text: string;
  picture: Node | undefined;
}

export interface Quoting {
  readonly quoted: Quoted | undefined;
  reply(message: DrawnMessage): void;
  edit(message: DrawnMessage): void;
  /** Back to a new message. What was being written before a change stands in the input again. */
  close(): void;
}

/** What is written answers a message, or takes its place, until it is sent or given up. */
export function quoting(conversation: Conversation): Quoting {
  const { root, input, focus, draw } = conversation;
  let quoted: Quoted | undefined;
  let before = "";

  function open(kind: Quoted["kind"], message: DrawnMessage): void {
    close();
    quoted = { kind, index: message.index, ...summary(root, message) };
    draw();
  }

  function close(): void {
    if (quoted?.kind === "edit") input.value = before;
    if (quoted) draw();
    quoted = undefined;
  }

  // A click on a message takes the focus from the input: the key then goes to the body.
  document.body.addEventListener("keydown", (event) => {
    const isMeant = event.target === input || event.target === document.body;
    if (event.key !== "Escape" || !quoted || !isMeant) return;
    // Further out, the key hides the window.
    event.stopPropagation();
    close();
    focus();
  });
  root.$on("addChatMessage", (_event, [{ MsgType }]) => {
    const isDeletion = MsgType === CMD.msgType.ADM_DELETE_MESSAGE;
    // Nobody quotes what was taken back.
    if (quoted && isDeletion && !drawnMessage(conversation.frame, quoted.index)) close();
  });

  const cleared = (id: string, all: boolean) => {
    if (all && id === conversation.dialog?.id) close();
  };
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
      open("edit", message);
      before = input.value;
      input.value = textOf(message);
      focus(input.value.length);
    },
    close,
  };
}

function summary(root: RootScope, message: DrawnMessage): Pick<Quoted, "author" | "text" | "picture"> {
  const picture = message.element.querySelector(".chatImage > img")?.cloneNode() as Element | undefined;
  picture?.removeAttribute("id");
  return { author: root.getDisplayName(message.uin), text: textOf(message), picture };
}
