import { CMD } from "../../../modules/cmd/cmd.ts";
import { authorOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { Conversation } from "./openDialog.ts";

/** Of so many signs the others hear once. */
const signsPerNotice = 10;
const shownTime = 4000;

interface Typing {
  /** The name of who is typing in the open dialog; empty for nobody. */
  readonly typist: string;
  /** Another dialog is open. */
  restart(): void;
}

/** Tells the others that the user is typing, and the user that they are. */
export function typing(conversation: Conversation): Typing {
  const { root, input, draw } = conversation;
  let signs = 0;
  let typist = 0;
  let clearing: ReturnType<typeof setTimeout> | undefined;

  function clear(): void {
    clearTimeout(clearing);
    if (typist) draw();
    typist = 0;
  }

  function tell({ isConference, number }: OpenDialog): void {
    const command = isConference ? CMD.cs_typing_notify_conf : CMD.cs_typing_notify;
    root.SendCMDToServer([command, ovConst.SessionID, number]);
  }

  input.addEventListener("keydown", playKey);
  // Many keys only move or scroll, and a draft that comes back was typed before.
  input.addEventListener("input", ({ isTrusted }) => {
    if (!isTrusted) return;
    signs = (signs + 1) % signsPerNotice;
    if (signs === 0 && conversation.dialog && ovConst.LoggedIn) tell(conversation.dialog);
  });

  function playKey({ ctrlKey, altKey, keyCode }: KeyboardEvent): void {
    const { PrintSymbols, backspace, delete: del } = ovConst.keyCodes;
    if (ctrlKey || altKey) return;
    if (PrintSymbols.includes(keyCode)) root.$broadcast("playSound", ["Typing"]);
    else if ((keyCode === backspace || keyCode === del) && input.value) root.$broadcast("playSound", ["DeleteAct"]);
  }

  root.$on("onTypingNotify", (_event, [{ UIN, UID }]) => {
    const { dialog, isVisible } = conversation;
    const isHere = dialog?.isConference ? dialog.number === UID : !UID && dialog?.number === UIN;
    if (!isHere || !isVisible) return;
    clearTimeout(clearing);
    clearing = setTimeout(clear, shownTime);
    typist = UIN;
    draw();
  });
  root.$on("addChatMessage", (_event, [message]) => {
    if (typist && !message.History && authorOf(message) === typist) clear();
  });

  return {
    get typist() {
      return typist ? root.getDisplayName(typist) : "";
    },
    restart() {
      signs = 0;
      clear();
    },
  };
}
