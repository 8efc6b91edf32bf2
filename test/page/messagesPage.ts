/** The message renderer alone in a page. Conference 7 is open, and the user has the number 1. */
import "../../core/client/modules/ovtools/ovService/members.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import type { ChatMessageRecord } from "../../core/client/modules/ovtools/ovRenderer/messageRecord.ts";
import chat from "../../core/client/modules/textsource/www/chat/en.json" with { type: "json" };
import client from "../../core/client/modules/textsource/www/client/en.json" with { type: "json" };
import common from "../../core/client/modules/textsource/www/common/en.json" with { type: "json" };
import { currentChat } from "../../core/client/source/components/chatWrapper/currentChat.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { drawnMessage, textOf } from "../../core/client/source/service/ovMessageRender/drawnMessages.ts";
import { OvMessageRender } from "../../core/client/source/service/ovMessageRender/index.ts";

Object.assign(globalThis, { orvaneHost: { send() {} } });
const { root } = ovComponents;
Object.assign(ovConst, { Lang: "en", LMSG_chat: chat, LMSG_common: common, LMSG_client: client });
Object.assign(ovConst.UserInfo, { UIN: 1, sid: "key", CID: 5, PortNode: 8080 });
currentChat(root);
root.SetConf(7);
root.visibleFrame = () => "ChatFrame";
root.visibleTool = () => undefined;
const people: Record<number, string> = { 1: "Ann", 2: "Boris", 3: "Olena" };
root.getDisplayName = (uin) => people[uin] ?? "noNameUser";

const place = document.createElement("main");
place.style.cssText = "height: 100%";
document.body.append(place);
const render = new OvMessageRender(root);
render.framesList.initView(place);
render.framesList.get("UID-7").show();

export type Draft = Partial<ChatMessageRecord> & Pick<ChatMessageRecord, "Idx">;

/** Returns one line for each item of a frame. */
function outline(frame = "UID-7"): string[] {
  // biome-ignore lint/performance/useDomNodeTextContent: only what people see counts
  const text = (node: Element | null) => (node as HTMLElement | null)?.innerText.trim().replace(/\s+/g, " ") ?? "";
  return [...render.framesList.get(frame).container.children].map((node) => {
    if (node.classList.contains("daySeparator")) return `-- ${text(node)}`;
    const author = text(node.querySelector("._messageUserName"));
    return `${author && `${author}: `}${text(node.querySelector(".messageText"))}`;
  });
}

/** Messages as the models store them. */
const held = new Map<number, ChatMessageRecord>();
root.$on("getConfHistoryMsg", (_event, [, index]) => held.get(index) ?? null);

/** Draws messages as if they had just arrived. */
function draw(...messages: Draft[]): string[] {
  for (const message of messages) {
    const dialog = message?.UINFrom ? {} : { UID: 7, UIN: 2 };
    const defaults = { MsgType: CMD.msgType.TEXT, Msg: "", dt: "14.03.2026.09.00.00.000", noNotify: true };
    const record = message && { ...defaults, ...dialog, ...message };
    if (record) held.set(record.Idx, record);
    root.$broadcast("addChatMessage", [record]);
  }
  // Removing messages draws those that wait in the queue.
  render.removeMsgList(render.framesList.get("UID-7"), []);
  return outline();
}

/** Returns what is copied from the message. */
function copied(index: number): string {
  const message = drawnMessage(render.framesList.get("UID-7"), index);
  return message ? textOf(message) : "";
}

const tools = { draw, outline, copied, render, root, ovConst };
export type MessagesPage = typeof tools;
Object.assign(globalThis, tools);
