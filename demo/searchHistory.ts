import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { type Message, shownText } from "./dialogs.ts";
import type { Call, Commands } from "./hub.ts";
import { myConference, myPrivate } from "./messages.ts";
import { utcText } from "./wire.ts";

/** Types of messages that are searched. */
const SEARCHED = [CMD.msgType.TEXT, CMD.msgType.REPLY, CMD.msgType.ANY_LINK, CMD.msgType.FORMATTED_TEXT].join();
/** Number of characters to show before and after a match. */
const CONTEXT_LENGTH = 60;

/** Searches a dialog, latest message first. The cursor is the last index of the previous page. */
function search(call: Call): object {
  const { store, client, data } = call;
  const scope = data.object("Scope") as { Kind?: unknown; ID?: unknown; Key?: unknown } | undefined;
  const id = Number(scope?.ID);
  const pair = [id, client.uin].sort((a, b) => a - b);
  const key = scope?.Kind === "conf" ? `conf:${id}` : `priv:${pair.join(":")}`;
  if (scope?.Key !== key) throw new Error(`${scope?.Key} is no dialog`);
  const dialog = scope?.Kind === "conf" ? myConference(call, id) : myPrivate(call, id);
  const query = data.text("Query").toLowerCase();
  const before = Number(data.text("Cursor")) || Number.MAX_SAFE_INTEGER;
  const limit = Math.min(Math.max(data.int("Limit"), 1), 100);
  const sql = `SELECT * FROM messages WHERE dialog = ? AND idx < ? AND mod <> ? AND type IN (${SEARCHED}) ORDER BY idx DESC`;
  const found: object[] = [];
  let last = 0;
  for (const message of store.rows<Message>(sql, dialog.id, before, CMD.msgMods.DELETED)) {
    const hit = snippet(message, query);
    if (!hit) continue;
    if (found.length === limit) return { Status: "ok", Items: found, HasMore: true, NextCursor: String(last) };
    last = message.idx;
    found.push({
      MsgID: message.idx,
      SenderUIN: message.author,
      DateUTC: utcText(message.time),
      MsgType: message.type,
      SnippetParts: hit,
    });
  }
  return { Status: "ok", Items: found, HasMore: false, NextCursor: "" };
}

function snippet(message: Message, query: string): { Text: string; Hit: boolean }[] | undefined {
  const text = withoutMarkup(shownText(message));
  const at = text.toLowerCase().indexOf(query);
  if (at < 0) return undefined;
  const end = at + query.length;
  const start = Math.max(at - CONTEXT_LENGTH, 0);
  return [
    { Text: `${start ? "…" : ""}${text.slice(start, at)}`, Hit: false },
    { Text: text.slice(at, end), Hit: true },
    { Text: `${text.slice(end, end + CONTEXT_LENGTH)}${text.length > end + CONTEXT_LENGTH ? "…" : ""}`, Hit: false },
  ].filter(({ Text }) => Text);
}

/** Removes the inline markup. Every second part is a mention or similar, and ends with its visible text. */
function withoutMarkup(text: string): string {
  const readable = (piece: string) => `${piece.startsWith(">") ? "@" : ""}${piece.split("\u0003").at(-1)}`;
  return text
    .split("\u0002")
    .map((piece, i) => (i % 2 ? readable(piece) : piece))
    .join("");
}

export const searchCommands: Commands = {
  [CMD.cs_search_history]: (call) => {
    const Context = call.data.text("Context");
    try {
      call.client.send(CMD.sc_search_history, { Context, ...search(call) });
    } catch (failure) {
      // The client waits for this answer. A general error would be taken for the answer to another request.
      call.client.send(CMD.sc_search_history, { Context, Status: "error", Message: (failure as Error).message });
    }
  },
};
