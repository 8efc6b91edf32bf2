/** Reads messages from the page: the models keep them as they arrived, without later edits and reactions. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { can, typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { Markup } from "../../ui/markup.ts";
import { ovConst } from "../ovConst.ts";
import type { MessageFrame } from "../ovFramesList.ts";

export interface DrawnMessage {
  /** The `.msgWrap` element around its text, time and delivery mark. */
  element: HTMLElement;
  index: number;
  type: number;
  uin: number;
  /** The code of the user's own reaction, or "". */
  reaction: string;
}

export function drawnMessage(frame: MessageFrame | undefined, index: number): DrawnMessage | undefined {
  return describe(frame?.container.querySelector(`#hsMsg-${index}`));
}

/** Returns another message from the frame that contains the element, be it a dialog or the history search. */
export function messageBeside(element: Element, index: number): DrawnMessage | undefined {
  return describe(element.closest(".ov-frame")?.querySelector(`#hsMsg-${index}`));
}

/** Returns the message that contains the element. */
export function messageAround(element: Element): DrawnMessage | undefined {
  const node = element.closest(".messageMy, .messageUser");
  return describe(element.closest(".msgWrap") ?? node?.querySelector(".msgWrap"));
}

/** Returns the user's latest text message. */
export function lastOwnText(frame: MessageFrame | undefined): DrawnMessage | undefined {
  const own = frame?.container.querySelectorAll(`.messageMy > .msgWrap[type="${CMD.msgType.TEXT}"]`);
  return describe(own && [...own].at(-1));
}

function describe(element: Element | null | undefined): DrawnMessage | undefined {
  if (!(element instanceof HTMLElement)) return undefined;
  const number = (name: string) => Number(element.getAttribute(name));
  const reaction = element.querySelector(".emjMainBlock")?.getAttribute("mine") ?? "";
  return { element, index: number("Idx"), type: number("type"), uin: number("uin"), reaction };
}

/** Quotes, badges, controls and file sizes: parts of a message that aren't its own text. */
const extras =
  ".quoteMessage, .fwdBadge, .ov-more, .ovPlayer, .ov-file > .fileLink + span, .bundleFilesTotalSize, .bundleFilesBody";

/** Returns the message's own text, without quotes and controls. */
export function textOf({ element }: DrawnMessage): string {
  const text = element.querySelector(".messageText")?.cloneNode(true) as Element | undefined;
  for (const other of text?.querySelectorAll(extras) ?? []) other.remove();
  for (const link of text?.querySelectorAll("[data-written]") ?? [])
    link.textContent = link.getAttribute("data-written");
  return text ? plainText(new Markup(text.innerHTML)) : "";
}

/** A short title for the message: its text, or else its type. */
export const titleOf = (message: DrawnMessage): string => textOf(message) || typeName(message.type);

/** Returns a copy of the message's picture, if it has one. */
export function pictureOf({ element }: DrawnMessage): Element | undefined {
  const picture = element.querySelector(".chatImage > img")?.cloneNode() as Element | undefined;
  picture?.removeAttribute("id");
  return picture;
}

const { RS } = CMD;

/** Whether the user may edit the message: only own ones, for as long as the server allows. */
export function mayEdit({ element, type, uin }: DrawnMessage, isConference: boolean): boolean {
  const right = isConference ? RS.QAllowEditSelfConfMessages : RS.QAllowEditSelfPrivateMessages;
  if (!can(type, "edit") || !ovService.IM(uin) || !ovService.checkRights(right)) return false;
  const [day = 0, month = 0, ...rest] = (element.getAttribute("time") ?? "").split(",").map(Number);
  const [year = 0, hour, minute, second] = rest;
  const written = new Date(year, month - 1, day, hour, minute, second).getTime();
  // The server's clock sets the time of the message. Without the offset, a local clock that is ahead would end the
  // editing too early.
  const now = Date.now() - Math.max(ovConst.serverClock.offsetMs, 0);
  const minutes = Math.floor((now - written) / 60_000);
  return minutes <= ovConst.UserInfo.MaxSelfMsgEditTime;
}
