/**
 * Every type of message, in one row: what it is, what the list of dialogs says of it, and what people can do with it.
 *
 * To add a type: its number in modules/cmd/enums.ts, its row here, and what it does in the table of its kind. A cell that
 * is missing, here or there, does not compile.
 */

import { type TextKey, text } from "../../../source/ui/texts.ts";
import { msgType as types } from "../../cmd/enums.ts";
import type { TextNumber } from "../ovService/base/texts.ts";
import { ovService } from "../ovService/ovServices.ts";
import type { MessageType } from "./messageRecord.ts";

export type Kind =
  /** Somebody has written or sent it: drawn by ovMessageParser.ts, with its author. */
  | "message"
  /** A line that says what happened: ovMessageRender/notices.ts. */
  | "notice"
  /** Not known to this client beyond its text, which stands in a line of its own. */
  | "text line"
  /** Changes an earlier message: ovMessageRender/index.ts. */
  | "change"
  /** Shows nothing and does something: ovMessageRender/signals.ts. */
  | "signal"
  | "nothing";

/** `plugins`: they may read it and add to it. */
export type Ability = "copy" | "reply" | "react" | "forward" | "edit" | "plugins";

interface Row {
  kind: Kind;
  /** In the list of dialogs: the beginning of its own text, or what stands for it. */
  preview: "text" | "styled text" | TextKey | TextNumber;
  previewIcon?: string;
  can: readonly Ability[];
  /** How the user's own are counted in the usage statistics. */
  counts?: "text" | "picture";
}

const atHand = ["copy", "reply", "react"] as const;
const everywhere = [...atHand, "forward"] as const;
/** A file, picture or recording has no text to copy. */
const filed = ["reply", "react", "forward"] as const;
/** It has no menu here; who can draw it may have forwarded it. */
const forwarded = ["forward"] as const;

const rows = {
  [types.OLD_SHIT]: { kind: "message", preview: "text", can: atHand, counts: "text" },
  [types.TEXT]: { kind: "message", preview: "text", can: [...everywhere, "edit", "plugins"], counts: "text" },
  [types.IMAGE]: { kind: "message", preview: 53, can: atHand, counts: "picture" },
  [types.BEEP]: { kind: "signal", preview: "preview.beep", can: [] },
  [types.OLD_FILE]: { kind: "text line", preview: "text", can: [] },
  [types.MARKDOWN]: { kind: "text line", preview: "text", can: forwarded },
  [types.ACTION]: { kind: "message", preview: "preview.action", previewIcon: "bolt", can: everywhere },
  [types.LAN_LINK]: { kind: "message", preview: 668, can: everywhere },
  [types.ANY_LINK]: { kind: "message", preview: 668, can: everywhere },
  [types.PREVIEW_CUSTOM_LINK]: { kind: "text line", preview: "text", can: forwarded },
  [types.INTEGRATION_API]: { kind: "message", preview: "text", can: everywhere },
  [types.SOURCE_CODE]: { kind: "message", preview: "preview.code", can: ["copy", "forward"] },
  [types.MEDIA_CALL]: { kind: "message", preview: 675, can: atHand },
  [types.IGNORE]: { kind: "text line", preview: "text", can: [] },
  [types.SERVICE]: { kind: "text line", preview: "text", can: [] },
  [types.CONF_PERSONAL]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_ALERT]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_CHANGE_TOPIC]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_BAN]: { kind: "notice", preview: "text", can: [] },
  [types.CONF_TURN_OUT]: { kind: "signal", preview: "preview.turnedOut", can: [] },
  [types.BROADCAST_NOTIFY]: { kind: "message", preview: "text", can: atHand },
  [types.COMMENT]: { kind: "text line", preview: "text", can: forwarded },
  [types.KANBAN_NOTIFY]: { kind: "notice", preview: "preview.kanban", can: [] },
  [types.FILE]: { kind: "message", preview: 568, can: atHand },
  [types.LOCATION]: { kind: "text line", preview: "text", can: forwarded },
  [types.CONTACT]: { kind: "text line", preview: "text", can: forwarded },
  [types.AUDIO]: { kind: "message", preview: 766, can: filed },
  [types.VIDEO]: { kind: "message", preview: 22, can: filed },
  [types.ADM_DELETE_MESSAGE]: { kind: "change", preview: "preview.deleted", can: [] },
  [types.FORUM_NOTIFY]: { kind: "notice", preview: 678, can: [] },
  // The lists of files are drawn by ovMessageRender/localNotices.ts: no server sends them.
  [types.SHOW_RECEIVED_FILES]: { kind: "text line", preview: "text", can: [] },
  [types.SHOW_UPLOADED_FILES]: { kind: "text line", preview: "text", can: [] },
  [types.PRIVATE_REDIRECT]: { kind: "notice", preview: "preview.redirect", can: [] },
  [types.FORWARD]: { kind: "message", preview: "preview.forward", can: everywhere },
  [types.CLIPBOARD_EXCEL]: { kind: "message", preview: "text", can: atHand },
  [types.BARCODE]: { kind: "message", preview: "preview.barcode", can: everywhere },
  [types.FTP_PUBLIC]: { kind: "message", preview: 668, can: everywhere },
  [types.FTP_PERSONAL]: { kind: "message", preview: 668, can: everywhere },
  [types.CONF_LINK]: { kind: "text line", preview: 668, can: forwarded },
  [types.CONF_JUST_CREATED]: { kind: "signal", preview: "preview.created", can: [] },
  [types.CONF_INVITED]: { kind: "notice", preview: "preview.invited", can: [] },
  [types.YOUTUBE_LINK]: { kind: "message", preview: 668, can: everywhere },
  [types.REPLY]: { kind: "message", preview: "preview.reply", can: [...everywhere, "plugins"] },
  [types.REPLY_QUOTE]: { kind: "text line", preview: "text", can: forwarded },
  [types.IMAGE_NEW]: { kind: "message", preview: 53, can: filed, counts: "picture" },
  [types.FILE_NEW]: { kind: "message", preview: 568, can: filed },
  [types.EXCEL_NEW]: { kind: "message", preview: 53, can: filed, counts: "picture" },
  [types.FORMATTED_TEXT]: { kind: "message", preview: "styled text", can: [...everywhere, "plugins"] },
  [types.ORVANE_GUEST]: { kind: "message", preview: "preview.guest", can: atHand },
  [types.TEXT_WITH_TAGS]: { kind: "text line", preview: "text", can: forwarded },
  [types.TEXT_MODIFY]: { kind: "change", preview: 762, can: [] },
  [types.MEDIA_CONF_START]: { kind: "notice", preview: 675, can: [] },
  [types.MEDIA_CONF_CLOSE]: { kind: "notice", preview: 675, can: [] },
  [types.CONF_JOIN]: { kind: "nothing", preview: "text", can: [] },
  [types.CONF_LEAVE]: { kind: "nothing", preview: "text", can: [] },
  [types.HISTORY_REMOVED]: { kind: "notice", preview: "text", can: [] },
  [types.REACTION]: { kind: "change", preview: "preview.reaction", can: [] },
  [types.TABLE]: { kind: "message", preview: "preview.table", can: everywhere },
  [types.MULTILANG]: { kind: "message", preview: "text", can: everywhere },
  [types.MEDIA_CONF_JOIN]: { kind: "notice", preview: 675, can: [] },
  [types.MEDIA_CONF_LEAVE]: { kind: "notice", preview: 675, can: [] },
  [types.MEDIA_CALL_START]: { kind: "notice", preview: "text", can: [] },
  [types.BUNDLE_FILES]: { kind: "message", preview: 622, can: everywhere },
} as const satisfies Record<MessageType, Row>;

/** The types of a kind; the table of the kind has a row for each. */
export type TypesOf<K extends Kind> = {
  [T in MessageType]: (typeof rows)[T]["kind"] extends K ? T : never;
}[MessageType];

/** Newer clients may know types above the last one here; the gaps between the numbers are taken. */
const newest = types.BUNDLE_FILES;
const unknownType: Row = { kind: "text line", preview: "text", can: [] };
const newerType: Row = { ...unknownType, can: forwarded };

export function aboutType(type: number | string): Row {
  if (Object.hasOwn(rows, type)) return rows[type as MessageType];
  return Number(type) > newest ? newerType : unknownType;
}

/** What people call a message of this type; nothing for texts, which speak for themselves. */
export function typeName(type: number | string): string {
  const { preview } = aboutType(type);
  if (preview === "text" || preview === "styled text") return "";
  return typeof preview === "number" ? ovService.Lang(preview) : text(preview);
}

export function isOfKind<K extends Kind>(type: MessageType, kind: K): type is TypesOf<K> {
  return aboutType(type).kind === kind;
}

export function can(type: number | string, ability: Ability): boolean {
  return aboutType(type).can.includes(ability);
}
