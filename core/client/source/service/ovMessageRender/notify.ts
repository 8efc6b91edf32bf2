/** Notifies the user of a message: sound, system notification, bringing the window to the front. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { announce } from "../../ui/announce.ts";
import { cutText, Markup } from "../../ui/markup.ts";
import { text } from "../../ui/texts.ts";
import { dialogName } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import { isDialogInForeground, isDialogShown, openOrOffer } from "../userAttention.ts";

export interface NotificationContent {
  /** Markup is converted to plain text. */
  text: Markup | string;
  title?: string;
  isConference: boolean;
  /** The conference or the partner. Clicking the notification opens the dialog. */
  id?: number | undefined;
  /** Keeps the taskbar button from blinking. */
  noBlink?: boolean | undefined;
}

export function notify(
  root: RootScope,
  { text, title = "", isConference, id, noBlink = false }: NotificationContent,
): void {
  const settings = ovConst.ClientSettings;
  root.$broadcast("playSound", [isConference ? "ConfMsg" : "Private"]);
  const isShown = isConference ? settings.EventsTrayChMsg : settings.EventsTrayPvMsg;
  const dialog = id === undefined ? "" : `${isConference ? "UID" : "UIN"}-${id}`;
  if (isDialogInForeground(root, dialog)) {
    announce(`${title && `${cut(title, 30, "..", "")}: `}${cut(beginningOf(text), 500, "...", "")}`);
    return;
  }
  if (Number(isShown) !== 1) return;
  const shownText = cut(beginningOf(text), 100, "...", " ");
  tellHost(CMD.ce_show_notify, title ? `${cut(title, 30, "..", " ")}:` : " ", shownText, dialog, noBlink);
}

/** Returns the part of a long text that is drawn before the "more" button. */
function beginningOf(text: Markup | string): string {
  if (typeof text === "string") return text;
  return plainText(new Markup(text.text.split('<button type="button" class="ov-more">', 1).join()));
}

function cut(text: string, length: number, longer: string, fitting: string): string {
  return text.length > length ? `${cutText(text, length)}${longer}` : `${text}${fitting}`;
}

/** Opens the dialog and brings the window to the front, if the settings say so. */
export function openOnMessage(root: RootScope, dialog: string, isConference: boolean): void {
  const { EventsPopupOnChannelMessage, EventsPopupOnPrivateMessage } = ovConst.ClientSettings;
  if (Number(isConference ? EventsPopupOnChannelMessage : EventsPopupOnPrivateMessage) !== 1) return;
  if (!isDialogShown(root, dialog)) {
    const cardText = text("news.message", dialogName(root, dialog));
    const open = () => void root.$broadcast("selectDialog", [dialog]);
    openOrOffer(root, { kind: "message", target: dialog, text: cardText, open });
  }
  tellHost(CMD.ce_show_on_top);
}
