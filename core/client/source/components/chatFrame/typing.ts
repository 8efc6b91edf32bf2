import { CMD } from "../../../modules/cmd/cmd.ts";
import { authorOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { Conversation } from "./openDialog.ts";

/** The partner is notified once for this many characters. */
const charsPerNotification = 10;
const shownMs = 4000;

interface Typing {
  /** The name of the person who is typing in the open dialog, or an empty string. */
  readonly typist: string;
  /** Called when another dialog is opened. */
  restart(): void;
}

/** Notifies the partner while the user is typing, and shows who else is. */
export function typing(conversation: Conversation): Typing {
  const { root, input, draw } = conversation;
  let typedChars = 0;
  let typist = 0;
  let clearing: ReturnType<typeof setTimeout> | undefined;

  function clear(): void {
    clearTimeout(clearing);
    if (typist) draw();
    typist = 0;
  }

  function notifyPartner({ isConference, number }: OpenDialog): void {
    const command = isConference ? CMD.cs_typing_notify_conf : CMD.cs_typing_notify;
    root.SendCMDToServer([command, ovConst.SessionID, number]);
  }

  input.addEventListener("keydown", playKey);
  // Ignores keys that only move the caret or scroll, and restored drafts, which were typed before.
  input.addEventListener("input", ({ isTrusted }) => {
    if (!isTrusted) return;
    typedChars = (typedChars + 1) % charsPerNotification;
    if (typedChars === 0 && conversation.dialog && ovConst.LoggedIn) notifyPartner(conversation.dialog);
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
    clearing = setTimeout(clear, shownMs);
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
      typedChars = 0;
      clear();
    },
  };
}
