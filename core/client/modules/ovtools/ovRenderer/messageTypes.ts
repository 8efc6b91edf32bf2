/**
 * The table of all message types: their kind, their preview in the list of dialogs, and the actions that users can
 * take.
 *
 * To add a type, add its number in modules/cmd/enums.ts, its row here, and its entry in the table of its kind. If one
 * is missing, the code doesn't compile.
 */

import { type TextKey, text } from "../../../source/ui/texts.ts";
import { msgType as types } from "../../cmd/enums.ts";
import type { MessageType } from "./messageRecord.ts";

export type Kind =
  /** Written or sent by a user. ovMessageParser.ts draws it with its author. */
  | "message"
  /** A line about an event, drawn by ovMessageRender/notices.ts. */
  | "notice"
  /** Only the text is known to this client. It is shown on a line of its own. */
  | "text line"
  /** Changes an earlier message, see ovMessageRender/index.ts. */
  | "change"
  /** Shows nothing, but triggers an action in ovMessageRender/signals.ts. */
  | "signal"
  | "nothing";

/** `plugins`: plugins can read the message and add to it. */
export type Ability = "copy" | "reply" | "react" | "forward" | "edit" | "plugins";

interface Row {
  kind: Kind;
  /** The preview in the list of dialogs: the beginning of the message's text, or a fixed text. */
  preview: "text" | "styled text" | TextKey;
  previewIcon?: string;
  can: readonly Ability[];
  /** How the user's own messages are counted in the usage statistics. */
  counts?: "text" | "picture";
}

const basicActions = ["copy", "reply", "react"] as const;
const allActions = [...basicActions, "forward"] as const;
/** Files, images and recordings have no text to copy. */
const fileActions = ["reply", "react", "forward"] as const;
/** These types have no menu here, but other clients that can draw them may forward them. */
const forwardOnly = ["forward"] as const;

const rows = {
  [types.OLD_SHIT]: { kind: "message", preview: "text", can: basicActions, counts: "text" },
  [types.TEXT]: { kind: "message", preview: "text", can: [...allActions, "edit", "plugins"], counts: "text" },
  [types.IMAGE]: { kind: "message", preview: "image", can: basicActions, counts: "picture" },
  [types.BEEP]: { kind: "signal", preview: "preview.beep", can: [] },
  [types.OLD_FILE]: { kind: "text line", preview: "text", can: [] },
  [types.MARKDOWN]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.ACTION]: { kind: "message", preview: "preview.action", previewIcon: "bolt", can: allActions },
  [types.LAN_LINK]: { kind: "message", preview: "link", can: allActions },
  [types.ANY_LINK]: { kind: "message", preview: "link", can: allActions },
  [types.PREVIEW_CUSTOM_LINK]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.INTEGRATION_API]: { kind: "message", preview: "text", can: allActions },
  [types.SOURCE_CODE]: { kind: "message", preview: "preview.code", can: ["copy", "forward"] },
  [types.MEDIA_CALL]: { kind: "message", preview: "call.title", can: basicActions },
  [types.IGNORE]: { kind: "text line", preview: "text", can: [] },
  [types.SERVICE]: { kind: "text line", preview: "text", can: [] },
  [types.CONF_PERSONAL]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_ALERT]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_CHANGE_TOPIC]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_BAN]: { kind: "notice", preview: "text", can: [] },
  [types.CONF_TURN_OUT]: { kind: "signal", preview: "preview.turnedOut", can: [] },
  [types.BROADCAST_NOTIFY]: { kind: "message", preview: "text", can: basicActions },
  [types.COMMENT]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.KANBAN_NOTIFY]: { kind: "notice", preview: "preview.kanban", can: [] },
  [types.FILE]: { kind: "message", preview: "file", can: basicActions },
  [types.LOCATION]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.CONTACT]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.AUDIO]: { kind: "message", preview: "preview.audio", can: fileActions },
  [types.VIDEO]: { kind: "message", preview: "video", can: fileActions },
  [types.ADM_DELETE_MESSAGE]: { kind: "change", preview: "preview.deleted", can: [] },
  [types.FORUM_NOTIFY]: { kind: "notice", preview: "preview.forum", can: [] },
  // Lists of files are drawn locally by ovMessageRender/localNotices.ts. No server sends them.
  [types.SHOW_RECEIVED_FILES]: { kind: "text line", preview: "text", can: [] },
  [types.SHOW_UPLOADED_FILES]: { kind: "text line", preview: "text", can: [] },
  [types.PRIVATE_REDIRECT]: { kind: "notice", preview: "preview.redirect", can: [] },
  [types.FORWARD]: { kind: "message", preview: "preview.forward", can: allActions },
  [types.CLIPBOARD_EXCEL]: { kind: "message", preview: "text", can: basicActions },
  [types.BARCODE]: { kind: "message", preview: "preview.barcode", can: allActions },
  [types.FTP_PUBLIC]: { kind: "message", preview: "link", can: allActions },
  [types.FTP_PERSONAL]: { kind: "message", preview: "link", can: allActions },
  [types.CONF_LINK]: { kind: "text line", preview: "link", can: forwardOnly },
  [types.CONF_JUST_CREATED]: { kind: "signal", preview: "preview.created", can: [] },
  [types.CONF_INVITED]: { kind: "notice", preview: "preview.invited", can: [] },
  [types.YOUTUBE_LINK]: { kind: "message", preview: "link", can: allActions },
  [types.REPLY]: { kind: "message", preview: "preview.reply", can: [...allActions, "plugins"] },
  [types.REPLY_QUOTE]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.IMAGE_NEW]: { kind: "message", preview: "image", can: fileActions, counts: "picture" },
  [types.FILE_NEW]: { kind: "message", preview: "file", can: fileActions },
  [types.EXCEL_NEW]: { kind: "message", preview: "image", can: fileActions, counts: "picture" },
  [types.FORMATTED_TEXT]: { kind: "message", preview: "styled text", can: [...allActions, "plugins"] },
  [types.ORVANE_GUEST]: { kind: "message", preview: "preview.guest", can: basicActions },
  [types.TEXT_WITH_TAGS]: { kind: "text line", preview: "text", can: forwardOnly },
  [types.TEXT_MODIFY]: { kind: "change", preview: "preview.edited", can: [] },
  [types.MEDIA_CONF_START]: { kind: "notice", preview: "call.title", can: [] },
  [types.MEDIA_CONF_CLOSE]: { kind: "notice", preview: "call.title", can: [] },
  [types.CONF_JOIN]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_LEAVE]: { kind: "nothing", preview: "text", can: [] },
  [types.HISTORY_REMOVED]: { kind: "notice", preview: "text", can: [] },
  [types.REACTION]: { kind: "change", preview: "preview.reaction", can: [] },
  [types.TABLE]: { kind: "message", preview: "preview.table", can: allActions },
  [types.MULTILANG]: { kind: "message", preview: "text", can: allActions },
  [types.MEDIA_CONF_JOIN]: { kind: "notice", preview: "call.title", can: [] },
  [types.MEDIA_CONF_LEAVE]: { kind: "notice", preview: "call.title", can: [] },
  [types.MEDIA_CALL_START]: { kind: "notice", preview: "text", can: [] },
  [types.BUNDLE_FILES]: { kind: "message", preview: "files.title", can: allActions },
} as const satisfies Record<MessageType, Row>;

/** All types of a kind. The table of each kind must have a row for every one. */
export type TypesOf<K extends Kind> = {
  [T in MessageType]: (typeof rows)[T]["kind"] extends K ? T : never;
}[MessageType];

/** Numbers above this one may be types of newer clients. Unused numbers below it never are. */
const newest = types.BUNDLE_FILES;
const unknownType: Row = { kind: "text line", preview: "text", can: [] };
const newerType: Row = { ...unknownType, can: forwardOnly };

export function aboutType(type: number | string): Row {
  if (Object.hasOwn(rows, type)) return rows[type as MessageType];
  return Number(type) > newest ? newerType : unknownType;
}

/** Returns the name of a message type for people, or an empty string for plain texts. */
export function typeName(type: number | string): string {
  const { preview } = aboutType(type);
  if (preview === "text" || preview === "styled text") return "";
  return text(preview);
}

export function isOfKind<K extends Kind>(type: MessageType, kind: K): type is TypesOf<K> {
  return aboutType(type).kind === kind;
}

export function can(type: number | string, ability: Ability): boolean {
  return aboutType(type).can.includes(ability);
}
