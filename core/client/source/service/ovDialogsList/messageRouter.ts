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

/** Lets the view draw the message before it marks it as received. */
const receiptDelayMs = 11;

/**
 * Passes each message to the conversation view once, and acknowledges it to the server as received or read. A mark
 * covers all earlier messages.
 */
export function messageRouter(root: RootScope, models: Models): RouteMessage {
  const sendMark = (command: MarkCommand, id: number, index: number) =>
    root.SendCMDToServer([command, ovConst.SessionID, id, index]);

  function routeToConference(message: ChatMessageRecord, uid: number): void {
    const { conferences } = models;
    const { Idx } = message;
    if (conferences.hasMessage(uid, Idx)) return;
    root.$broadcast("addChatMessage", [message]);
    const isSeen = isReadingNewest(root, `UID-${uid}`) && conferences.isCaughtUp(uid, Idx);
    const isOwn = ovService.IM(message.UIN);
    // A removed member has no read marks in the conference any more.
    if (!isOwn && !removesOwnUser(message)) {
      const isNew = Idx > conferences.getLastMsgIdx(uid);
      if (isNew) sendMark(CMD.cs_conf_got_message, uid, Idx);
      if (isSeen && Idx > conferences.getReadIdx(uid)) sendMark(CMD.cs_conf_read_message, uid, Idx);
      else if (isNew && Idx > 1 && conferences.mark(uid)) sendMark(CMD.cs_conf_read_message, uid, Idx - 1);
    }
    conferences.addMessage(uid, Idx, isSeen || (isOwn && conferences.isAllRead(uid)));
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
      if (Idx > privates.getGotIdx(from)) sendMark(CMD.cs_private_msg_got, from, Idx);
      if (isSeen && Idx > privates.getReadIdx(from)) sendMark(CMD.cs_private_msg_read, from, Idx);
      privates.addMessage(from, Idx, isSeen);
    } else {
      privates.addMessage(to, Idx, ovService.IM(from) && privates.isAllRead(to));
    }
  }

  return (message) => {
    if (message.UID === undefined) routeToPrivate(message);
    else routeToConference(message, message.UID);
  };
}

function removesOwnUser({ MsgType, Msg }: ChatMessageRecord): boolean {
  return MsgType === CMD.msgType.CONF_TURN_OUT && ovService.IM(readConfTurnOut(Msg)?.UIN);
}

type MarkCommand =
  | typeof CMD.cs_private_msg_got
  | typeof CMD.cs_private_msg_read
  | typeof CMD.cs_conf_got_message
  | typeof CMD.cs_conf_read_message;

/** Handles read receipts: those of partners, and the user's own marks, also from their other clients. */
export function handleReadReceipts(
  root: RootScope,
  { privates, conferences }: Models,
  onChange: (uin: number) => void,
): void {
  /**
   * The last repeated mark of each dialog. Each is repeated only once, because some servers never accept a mark that
   * includes the user's own messages.
   */
  const repeatedMarks = new Map<string, number>();
  /**
   * Repeats a read mark that the server has ignored. That happens if the user writes before the mark for the earlier
   * messages arrives there.
   */
  function repeatMark(
    command: MarkCommand,
    id: number,
    serverIndex: number,
    localIndex: number,
    speaker: number | undefined,
  ): void {
    const dialog = `${command} ${id}`;
    if (localIndex <= serverIndex || !ovService.IM(speaker) || repeatedMarks.get(dialog) === localIndex) return;
    repeatedMarks.set(dialog, localIndex);
    root.SendCMDToServer([command, ovConst.SessionID, id, localIndex]);
  }

  root.$on("on_private_got_notify", (_event, [{ UIN, ID }]) => {
    if (privates.getLastIdx(UIN) >= ID) privates.setMyMsg(UIN, ID, false);
    setTimeout(() => root.$broadcast("mark_private_got_notify", [UIN, ID]), receiptDelayMs);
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
    if (dialog) repeatMark(CMD.cs_private_msg_read, UIN, ID, dialog.IDMsgRead, dialog.Speaker);
    if (dialog && dialog.IDMsgRead >= dialog.IDMsgLast) tellHost(CMD.ce_hide_notify, `UIN-${UIN}`);
    onChange(UIN);
  });

  root.$on("on_conf_read", (_event, [{ UID, ID }]) => {
    conferences.setMsgRead(UID, ID);
    const [IDMsgLast, IDMsgRead] = [conferences.getLastMsgIdx(UID), conferences.getReadIdx(UID)];
    root.$broadcast("updateCounter", [{ UID, IDMsgLast, IDMsgRead }, IDMsgLast === IDMsgRead]);
    if (IDMsgRead >= IDMsgLast) tellHost(CMD.ce_hide_notify, `UID-${UID}`);
    repeatMark(CMD.cs_conf_read_message, UID, ID, IDMsgRead, conferences.get(UID)?.info.LastSpeaker);
  });

  /** Called when the user opens or returns to a dialog. Marks everything in it as read. */
  const markOpenDialogRead = () => {
    if (!isReadingNewest(root, root.GetChatTypeID())) return;
    const dialogs = root.GetChatType() === "UID" ? conferences : privates;
    dialogs.readToEnd(root.GetChatID());
  };
  // On a slow connection the user may have left the dialog before its messages were loaded. Then they count as unread
  // again.
  root.$on("syncHistoryDone", (_event, [dialog, hasResponse]) => {
    const { type, id } = readDialogId(dialog) ?? {};
    if (!hasResponse || id === undefined) return;
    const dialogs = type === "UID" ? conferences : privates;
    if (isReadingNewest(root, dialog)) return dialogs.readToEnd(id, true);
    const last =
      type === "UID"
        ? { UID: id, IDMsgLast: conferences.getLastMsgIdx(id) }
        : { UIN: id, IDMsgLast: privates.getLastIdx(id) };
    root.$broadcast("updateCounter", [{ ...last, IDMsgRead: dialogs.getReadIdx(id) }, true]);
  });
  root.$on("on_mainWindowFocused", markOpenDialogRead);
  root.$on("showChatFrame", markOpenDialogRead);
}
