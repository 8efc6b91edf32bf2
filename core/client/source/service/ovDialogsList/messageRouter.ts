import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readConfTurnOut } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import type { ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import { isReadingNewest } from "../userAttention.ts";
import type { OVConferenceList } from "./ovConferenceList.ts";
import type { OVPrivatesList, RouteMessage } from "./ovPrivatesList.ts";

interface Models {
  privates: OVPrivatesList;
  conferences: OVConferenceList;
}

/** The view marks the partner's receipt once the message itself has been drawn. */
const receiptDelay = 11;

/**
 * Hands a message to the conversation view, once, and tells the server how far the user has received and read the
 * dialog. A mark covers every message before it.
 */
export function messageRouter(root: RootScope, models: Models): RouteMessage {
  const tell = (command: MarkCommand, id: number, index: number) =>
    root.SendCMDToServer([command, ovConst.SessionID, id, index]);

  function routeToConference(message: ChatMessageRecord, uid: number): void {
    const { conferences } = models;
    const { Idx } = message;
    if (conferences.hasMessage(uid, Idx)) return;
    root.$broadcast("addChatMessage", [message]);
    const isSeen = isReadingNewest(root, `UID-${uid}`) && conferences.isCaughtUp(uid, Idx);
    // Who was turned out has no marks in the conference any more.
    if (!ovService.IM(message.UIN) && !turnsMeOut(message)) {
      const isNew = Idx > conferences.getLastMsgIdx(uid);
      if (isNew) tell(CMD.cs_conf_got_message, uid, Idx);
      if (isSeen && Idx > conferences.getReadIdx(uid)) tell(CMD.cs_conf_read_message, uid, Idx);
      else if (isNew && Idx > 1 && conferences.mark(uid)) tell(CMD.cs_conf_read_message, uid, Idx - 1);
    }
    conferences.addMessage(uid, Idx, isSeen);
  }

  function routeToPrivate(message: ChatMessageRecord): void {
    const { privates } = models;
    const { Idx } = message;
    const [from, to] = [message.UINFrom ?? 0, message.UINTo ?? 0];
    const isNew = [from, to].some((uin) => privates.hasPrivate(uin) && !privates.hasMessage(uin, Idx));
    if (!isNew) return;
    root.$broadcast("addChatMessage", [message]);
    if (privates.hasPrivate(from)) {
      const isSeen = isReadingNewest(root, `UIN-${from}`) && privates.isCaughtUp(from, Idx);
      if (Idx > privates.getGotIdx(from)) tell(CMD.cs_private_msg_got, from, Idx);
      if (isSeen && Idx > privates.getReadIdx(from)) tell(CMD.cs_private_msg_read, from, Idx);
      privates.addMessage(from, Idx, isSeen);
    } else {
      // What he sends reads nothing: a file may arrive while he is elsewhere.
      const isUpToDate = privates.getReadIdx(to) >= privates.getLastIdx(to);
      privates.addMessage(to, Idx, isUpToDate && ovService.IM(from));
    }
  }

  return (message) => {
    if (message.UID === undefined) routeToPrivate(message);
    else routeToConference(message, message.UID);
  };
}

function turnsMeOut({ MsgType, Msg }: ChatMessageRecord): boolean {
  return MsgType === CMD.msgType.CONF_TURN_OUT && ovService.IM(readConfTurnOut(Msg)?.UIN);
}

type MarkCommand =
  | typeof CMD.cs_private_msg_got
  | typeof CMD.cs_private_msg_read
  | typeof CMD.cs_conf_got_message
  | typeof CMD.cs_conf_read_message;

/** What the server says of marks: the partner's, and the user's own from here and from his other clients. */
export function handleReadReceipts(
  root: RootScope,
  { privates, conferences }: Models,
  changed: (uin: number) => void,
): void {
  /** How far, by dialog. A server may let marks end before the own words, however often it hears of them. */
  const raised = new Map<string, number>();
  /**
   * What the user writes before he has read all the rest stays unread on the server, also when the mark for the rest comes
   * there a moment later.
   */
  function raise(command: MarkCommand, id: number, told: number, read: number, speaker: number | undefined): void {
    const dialog = `${command} ${id}`;
    if (read <= told || !ovService.IM(speaker) || raised.get(dialog) === read) return;
    raised.set(dialog, read);
    root.SendCMDToServer([command, ovConst.SessionID, id, read]);
  }

  root.$on("on_private_got_notify", (_event, [{ UIN, ID }]) => {
    if (privates.getLastIdx(UIN) >= ID) privates.setMyMsg(UIN, ID, false);
    setTimeout(() => root.$broadcast("mark_private_got_notify", [UIN, ID]), receiptDelay);
  });

  root.$on("on_private_read_notify", (_event, [{ UIN, ID, iRead }]) => {
    if (privates.getLastIdx(UIN) < ID) return;
    if (!iRead) {
      privates.setMyMsg(UIN, ID, true);
      return;
    }
    privates.setMsgRead(UIN, ID);
    const dialog = privates.getPrivateInfo(UIN);
    if (dialog) root.$broadcast("addOrUpdatePrivateDialog", [dialog]);
    if (dialog) raise(CMD.cs_private_msg_read, UIN, ID, dialog.IDMsgRead, dialog.Speaker);
    if (dialog && dialog.IDMsgRead >= dialog.IDMsgLast) tellHost(CMD.ce_hide_notify, `UIN-${UIN}`);
    changed(UIN);
  });

  root.$on("on_conf_read", (_event, [{ UID, ID }]) => {
    conferences.setMsgRead(UID, ID);
    const [IDMsgLast, IDMsgRead] = [conferences.getLastMsgIdx(UID), conferences.getReadIdx(UID)];
    root.$broadcast("updateCounter", [{ UID, IDMsgLast, IDMsgRead }, IDMsgLast === IDMsgRead]);
    if (IDMsgRead >= IDMsgLast) tellHost(CMD.ce_hide_notify, `UID-${UID}`);
    raise(CMD.cs_conf_read_message, UID, ID, IDMsgRead, conferences.get(UID)?.info.LastSpeaker);
  });

  /** The user comes to the open dialog, or back to it, and sees what came while he was looking elsewhere. */
  const readOpen = () => {
    if (!isReadingNewest(root, root.GetChatTypeID())) return;
    const dialogs = root.GetChatType() === "UID" ? conferences : privates;
    dialogs.readToEnd(root.GetChatID());
  };
  // On a slow line he may have gone on before he saw any of it.
  root.$on("syncHistoryDone", (_event, [dialog, hasCome]) => {
    const { type, id } = readDialogId(dialog) ?? {};
    if (!hasCome || id === undefined) return;
    const dialogs = type === "UID" ? conferences : privates;
    if (isReadingNewest(root, dialog)) return dialogs.readToEnd(id, true);
    const last =
      type === "UID"
        ? { UID: id, IDMsgLast: conferences.getLastMsgIdx(id) }
        : { UIN: id, IDMsgLast: privates.getLastIdx(id) };
    root.$broadcast("updateCounter", [{ ...last, IDMsgRead: dialogs.getReadIdx(id) }, true]);
  });
  root.$on("on_mainWindowFocused", readOpen);
  root.$on("showChatFrame", readOpen);
}
