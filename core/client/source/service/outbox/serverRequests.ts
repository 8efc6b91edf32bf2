/** The commands that send messages, and the requests for the history that shows whether they were delivered. */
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
  const target = isConference ? { UID: id } : { UIN: id };
  if (edit) {
    const command = isConference ? CMD.cs_try_to_change_conf_message : CMD.cs_try_to_change_private_message;
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...target, ID: edit, Msg: body.Msg })]);
  } else {
    const command = isConference ? CMD.cs_put_msg2txt_channel : CMD.cs_private_msg;
    const author = isConference ? { UIN: ovConst.UserInfo.UIN } : {};
    root.SendCMDToServer([command, ovConst.SessionID, JSON.stringify({ ...author, ...target, ...body })]);
  }
}

/** Forwards one message to the dialogs of `messages`, which all have the same comment as their body. */
export function sendForwardRequest(
  root: RootScope,
  { from, index }: ForwardRequest,
  messages: readonly PendingMessage[],
): void {
  const placeOf = (dialog: string) => {
    const { type, id } = parseDialog(dialog);
    return { Place: CMD.whereType[type === "UID" ? "CONFERENCE" : "PRIVATE"], ID: id };
  };
  const request = {
    ...placeOf(from),
    IDList: String(index),
    Comment: messages[0]?.body.Msg ?? "",
    To: messages.map(({ dialog }) => placeOf(dialog)),
  };
  root.SendCMDToServer([CMD.cs_make_forward, ovConst.SessionID, JSON.stringify(request)]);
}

/** Returns a message that the page has loaded, or undefined. */
export function findLoadedMessage(root: RootScope, dialog: string, index: number): ChatMessageRecord | undefined {
  const { type, id } = parseDialog(dialog);
  return root.$broadcast(type === "UID" ? "getConfHistoryMsg" : "getPrivatHistoryMsg", [id, index]) ?? undefined;
}

/** The highest message index that the page knows of the dialog. */
export function latestIndex(root: RootScope, dialog: string): number {
  const { type, id } = parseDialog(dialog);
  return root.$broadcast("getFirstLastMsg", [id, false, type]) ?? 0;
}

export function isListedDialog(root: RootScope, dialog: string): boolean {
  const { type, id } = parseDialog(dialog);
  let isListed = false;
  const onAnswer = (entry: unknown) => {
    isListed = Boolean(entry);
  };
  if (type === "UID") root.$broadcast("hasConf", [id, onAnswer]);
  else root.$broadcast("getQuickUserInfo", [id, onAnswer]);
  return isListed;
}

const pageSize = 200;
const maxIndex = 999_999_999;
/** Limits the search if the start is unknown. More messages hardly arrive during one outage. */
const maxCheckedMessages = 5000;

/**
 * Fetches the user's own messages since the first of `unresolved` was sent, and the messages that those edit. Returns
 * undefined if the server doesn't answer, and an empty list if it refuses the request.
 */
export async function fetchOwnMessages(
  root: RootScope,
  dialog: string,
  unresolved: readonly PendingMessage[],
): Promise<ChatMessageRecord[] | undefined> {
  const changed = unresolved.flatMap(({ edit }) => edit ?? []);
  const newest = latestIndex(root, dialog);
  const found: ChatMessageRecord[] = [];
  const first = Math.max(Math.min(...unresolved.map(({ after }) => after)), newest - maxCheckedMessages, 0) + 1;
  for (let from = first; ; from += pageSize) {
    const isLast = from + pageSize > newest;
    const range = `${from}-${isLast ? maxIndex : from + pageSize - 1}`;
    const page = await fetchHistory(root, dialog, isLast ? [...changed, range].join() : range);
    if (!page) return undefined;
    found.push(...page.filter((message) => ovService.IM(authorOf(message))));
    if (isLast) return found;
  }
}

/** Whether the message exists and isn't deleted. True if the server doesn't answer. */
export async function messageExists(root: RootScope, dialog: string, index: number): Promise<boolean> {
  const history = await fetchHistory(root, dialog, String(index));
  return history?.some(({ Idx, Mod }) => Idx === index && Mod !== CMD.msgMods.DELETED) ?? true;
}

let requestCount = 0;

async function fetchHistory(root: RootScope, dialog: string, range: string): Promise<ChatMessageRecord[] | undefined> {
  const { type, id } = parseDialog(dialog);
  const command = type === "UID" ? CMD.cs_sync_conf_history : CMD.cs_sync_private_history;
  // Tells the response from those to the conversation view, which may request pages of the same dialog.
  const echo = `sent-${++requestCount}`;
  const history = await askServer(root, [command, id, range, echo], { echo });
  return history && (history.Data ?? []);
}

function parseDialog(dialog: string): { type: DialogType; id: number } {
  const { type = "UIN", id = 0 } = readDialogId(dialog) ?? {};
  return { type, id };
}
