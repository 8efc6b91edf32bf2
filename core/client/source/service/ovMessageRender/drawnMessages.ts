/** What can be read off a message in the page: the models keep messages as they came, without what has changed since. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { can, typeName } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { plainText } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { Markup } from "../../ui/markup.ts";
import { ovConst } from "../ovConst.ts";
import type { MessageFrame } from "../ovFramesList.ts";

export interface DrawnMessage {
  /** The element around its text, time and marks. */
  element: HTMLElement;
  index: number;
  type: number;
  /** The author. */
  uin: number;
  /** The user's own reaction, as its code. */
  reaction: string;
}

export function drawnMessage(frame: MessageFrame | undefined, index: number): DrawnMessage | undefined {
  return describe(frame?.container.querySelector(`#hsMsg-${index}`));
}

/** Another message among those where the element stands: in its dialog, or in the search in the history. */
export function messageBeside(element: Element, index: number): DrawnMessage | undefined {
  return describe(element.closest(".ov-frame")?.querySelector(`#hsMsg-${index}`));
}

/** The message in which something stands. */
export function messageAround(element: Element): DrawnMessage | undefined {
  const node = element.closest(".messageMy, .messageUser");
  return describe(element.closest(".msgWrap") ?? node?.querySelector(".msgWrap"));
}

/** The text that the user has written last. */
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

/** What stands beside the text of a message, or is there to be clicked. */
const extras =
  ".quoteMessage, .fwdBadge, .ov-more, .ovPlayer, .ov-file > .fileLink + span, .bundleFilesTotalSize, .bundleFilesBody";

/** What it says itself, without what it answers to. */
export function textOf({ element }: DrawnMessage): string {
  const text = element.querySelector(".messageText")?.cloneNode(true) as Element | undefined;
  for (const other of text?.querySelectorAll(extras) ?? []) other.remove();
  for (const link of text?.querySelectorAll("[data-written]") ?? [])
    link.textContent = link.getAttribute("data-written");
  return text ? plainText(new Markup(text.innerHTML)) : "";
}

/** By what people know it again: its text, or what it is. */
export const titleOf = (message: DrawnMessage): string => textOf(message) || typeName(message.type);

/** A copy of the picture that it shows, if any. */
export function pictureOf({ element }: DrawnMessage): Element | undefined {
  const picture = element.querySelector(".chatImage > img")?.cloneNode() as Element | undefined;
  picture?.removeAttribute("id");
  return picture;
}

const { RS } = CMD;

/** Own texts can be changed for some minutes. */
export function mayEdit({ element, type, uin }: DrawnMessage, isConference: boolean): boolean {
  const right = isConference ? RS.QAllowEditSelfConfMessages : RS.QAllowEditSelfPrivateMessages;
  if (!can(type, "edit") || !ovService.IM(uin) || !ovService.checkRights(right)) return false;
  const [day = 0, month = 0, ...rest] = (element.getAttribute("time") ?? "").split(",").map(Number);
  const [year = 0, hour, minute, second] = rest;
  const written = new Date(year, month - 1, day, hour, minute, second).getTime();
  // The server tells when it was written, and this computer's clock may be ahead.
  const now = Date.now() - Math.max(ovConst.serverClock.offsetMs, 0);
  const minutes = Math.floor((now - written) / 60_000);
  return minutes <= ovConst.UserInfo.MaxSelfMsgEditTime;
}
