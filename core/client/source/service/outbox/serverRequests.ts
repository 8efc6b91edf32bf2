/** Messages on their way to the server, and what it has of them. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { authorOf, type ChatMessageRecord } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type DialogType, readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import type { ForwardRequest, PendingMessage } from "./pendingMessages.ts";

export function sendToServer(root: RootScope, message: PendingMessage): void {
  const { dialog, body, edit, forwarded } = message;
  if (forwarded) {
    sendForwardRequest(root, forwarded, [message]);
    return;
  }
  const { type, id } = parseDialog(dialog);
  const isConference = type === "UID";
  const place = isConference ? { UID: id } : { UIN: id };
  if (edit) {
    const command = isConference ? CMD.cs_try_to_change_conf_message : CMD.cs_try_to_change_private_message;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...place, ID: edit, Msg: body.Msg })]);
  } else {
    const command = isConference ? CMD.cs_put_msg2txt_channel : CMD.cs_private_msg;
    const author = isConference ? { UIN: ovConst.UserInfo.UIN } : {};
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...author, ...place, ...body })]);
  }
}

/** Has the server forward a message to the dialogs of these, with the comment that is their body. */
export function sendForwardRequest(
  root: RootScope,
  { from, index }: ForwardRequest,
  messages: readonly PendingMessage[],
): void {
  const placeOf = (dialog: string) => {
    const { type, id } = parseDialog(dialog);
    return { Place: CMD.whereType[type === "UID" ? "CONFERENCE" : "PRIVATE"], ID: id };
  };
  const order = {
    ...placeOf(from),
    IDList: String(index),
    Comment: messages[0]?.body.Msg ?? "",
    To: messages.map(({ dialog }) => placeOf(dialog)),
  };
  root.SendCMDToServer([CMD.cs_make_forward, ovConst.SessionID, JSON.stringify(order)]);
}

/** A message as its dialog has it; nothing when it is gone. */
export function findLoadedMessage(root: RootScope, dialog: string, index: number): ChatMessageRecord | undefined {
  const { type, id } = parseDialog(dialog);
  return root.$broadcast(type === "UID" ? "getConfHistoryMsg" : "getPrivatHistoryMsg", [id, index]) ?? undefined;
}

/** The index of the newest message that is known of the dialog. */
export function latestIndex(root: RootScope, dialog: string): number {
  const { type, id } = parseDialog(dialog);
  return root.$broadcast("getFirstLastMsg", [id, false, type]) ?? 0;
}

/** Whether the dialog is in the user's list. */
export function isListedDialog(root: RootScope, dialog: string): boolean {
  const { type, id } = parseDialog(dialog);
  let answer = false;
  const take = (held: unknown) => {
    answer = Boolean(held);
  };
  if (type === "UID") root.$broadcast("hasConf", [id, take]);
  else root.$broadcast("getQuickUserInfo", [id, take]);
  return answer;
}

const pageSize = 200;
const maxIndex = 999_999_999;
/** Nobody talks more than this while the connection is lost; where the beginning is not known, it is not sought further. */
const maxCheckedMessages = 5000;

/**
 * The user's own messages that the dialog has got since the first of these was sent, and those that they change. Nothing
 * when the server doesn't say. A question that it refuses tells that there are none.
 */
export async function fetchOwnMessages(
  root: RootScope,
  dialog: string,
  asked: readonly PendingMessage[],
): Promise<ChatMessageRecord[] | undefined> {
  const changed = asked.flatMap(({ edit }) => edit ?? []);
  const newest = latestIndex(root, dialog);
  const found: ChatMessageRecord[] = [];
  const first = Math.max(Math.min(...asked.map(({ after }) => after)), newest - maxCheckedMessages, 0) + 1;
  for (let from = first; ; from += pageSize) {
    const isLast = from + pageSize > newest;
    const range = `${from}-${isLast ? maxIndex : from + pageSize - 1}`;
    const page = await fetchHistory(root, dialog, isLast ? [...changed, range].join() : range);
    if (!page) return undefined;
    found.push(...page.filter((message) => ovService.IM(authorOf(message))));
    if (isLast) return found;
  }
}

/** Whether a message can still be deleted. Where the server doesn't say, it can. */
export async function messageExists(root: RootScope, dialog: string, index: number): Promise<boolean> {
  const history = await fetchHistory(root, dialog, String(index));
  return history?.some(({ Idx, Mod }) => Idx === index && Mod !== CMD.msgMods.DELETED) ?? true;
}

let requestCount = 0;

async function fetchHistory(root: RootScope, dialog: string, range: string): Promise<ChatMessageRecord[] | undefined> {
  const { type, id } = parseDialog(dialog);
  const command = type === "UID" ? CMD.cs_sync_conf_history : CMD.cs_sync_private_history;
  // The view may be asking for pages of the same dialog.
  const echo = `sent-${++requestCount}`;
  const history = await askServer(root, [command, id, range, echo], { echo });
  return history && (history.Data ?? []);
}

function parseDialog(dialog: string): { type: DialogType; id: number } {
  const { type = "UIN", id = 0 } = readDialogId(dialog) ?? {};
  return { type, id };
}
