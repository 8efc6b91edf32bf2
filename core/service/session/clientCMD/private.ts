import { type CommandRows, fill, wholeNumber } from "./rows.ts";

/** Private dialogs: their messages, marks, history and search. */
export const privateRows = {
  cs_private_request: ([uin, language, task]) => ({
    UIN: wholeNumber(uin),
    Task: wholeNumber(task || 0),
    Lang: String(language || "EN").toUpperCase(),
  }),
  cs_private_msg: (args) => (args.length === 1 ? fill("1", args) : fill("UIN=1 Msg=2 MsgType=3", args)),
  cs_try_to_change_private_message: "1",
  cs_delete_private_message: "UINWith=1 Idx=2 Type=3",
  cs_private_msg_got: "UIN=1 ID=2",
  cs_private_msg_read: "UIN=1 ID=2",
  cs_get_private_dialogs: "",
  cs_del_private_dialog: "UIN=1",
  cs_private_get_dialog_msg_states: "UIN=1",
  cs_remove_private_history: "UIN=1",
  cs_sync_private_history_last: "UINWith=1 Count=2",
  cs_sync_private_history: "UINWith=1 Ranges=2 What=3?",
  cs_make_forward: "1",
  cs_set_reaction: "Place=1 ID=2 Idx=3 What=4",
  cs_typing_notify: "UIN=1",
  cs_redirect_private_talk: "UIN=1 UINTo=2",
  cs_get_users_for_redirect_dialog: "UIN=1",
  cs_search_history: ([context, query, language, source, mode, limit, cursor, withSnippet, scope, tags]) => ({
    Context: context,
    Query: query?.toString(),
    QueryLang: language,
    QueryLangSource: source,
    Mode: mode,
    Limit: limit,
    Cursor: cursor,
    WithSnippet: withSnippet,
    Scope: JSON.parse(String(scope)),
    Tags: JSON.parse(String(tags)),
  }),
} satisfies CommandRows;
