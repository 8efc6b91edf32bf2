import { CMD } from "../../../modules/cmd/cmd.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ChatMessageRecord, MessageType } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type MessageFrame, OvFramesList } from "../../service/ovFramesList.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import { text } from "../../ui/texts.ts";
import type { SearchScope } from "./scope.ts";

export type Hit = ServerMessages[typeof CMD.sc_search_history]["Items"][number];
type Direction = "around" | "older" | "newer";

/** Messages shown before and after the hit. */
const contextRadius = 10;
const pageSize = 20;
/** Distance from the top or bottom at which more messages are fetched. */
const loadMarginPx = 60;
const flashMs = 7000;
/** How long to wait for the renderer, which draws history messages in batches. */
const drawTimeoutMs = 700;

/** Shows the messages around a search hit, drawn as in the dialog, and loads more as the user scrolls. */
export class ContextPane {
  readonly element = document.createElement("div");
  readonly #root: RootScope;
  readonly #frames = new OvFramesList();
  #scope: SearchScope | undefined;
  #frame: MessageFrame | undefined;
  #drawn = new Set<number>();
  #ended = new Set<Direction>();
  #isBusy = false;
  /** Incremented by each reset, so that answers to earlier requests are ignored. */
  #generation = 0;

  constructor(root: RootScope) {
    this.#root = root;
    this.element.className = "ov-history-context";
    this.#frames.initView(this.element);
    this.element.addEventListener("scroll", () => this.#loadMore(), { capture: true, passive: true });
    // A pane that isn't full doesn't scroll, so the mouse wheel loads more messages.
    this.element.addEventListener("wheel", ({ deltaY }) => this.#loadMore(Math.sign(deltaY)), { passive: true });
    this.element.addEventListener("keydown", onKeydown);
  }

  /** Directs history messages into this pane, and clears it. */
  enter(scope: SearchScope): void {
    this.#scope = scope;
    this.#root.$broadcast("setHistoryContext", [this.#frames]);
    this.reset();
  }

  reset(): void {
    this.#generation++;
    this.#drawn = new Set();
    this.#ended = new Set();
    this.#isBusy = false;
    if (this.#frame) this.#frames.remove(this.#frame.id);
    this.#frame = undefined;
  }

  show(hit: Hit): void {
    if (this.#drawn.has(hit.MsgID)) {
      this.#highlight(hit.MsgID);
      return;
    }
    this.reset();
    const last = this.#newest();
    const end = hit.MsgID + contextRadius;
    void this.#load("around", Math.max(hit.MsgID - contextRadius, 1), last ? Math.min(end, last) : end, hit);
  }

  #newest(): number {
    const { Kind, ID } = this.#scope as SearchScope;
    return this.#root.$broadcast("getFirstLastMsg", [ID, false, Kind === "conf" ? "UID" : "UIN"]) ?? 0;
  }

  async #load(direction: Direction, first: number, last: number, hit?: Hit): Promise<void> {
    const generation = this.#generation;
    this.#isBusy = true;
    const history = await this.#ask(`${first}-${last}`);
    if (generation !== this.#generation) return;
    const messages = (history?.Data ?? []).filter(({ Idx }) => !this.#drawn.has(Idx)).sort((a, b) => a.Idx - b.Idx);
    // The server may still find a message that its history no longer has. Then the hit itself is drawn.
    if (!messages.length && hit) messages.push(messageOf(hit));
    // Without an answer, the end isn't known, and the next scroll requests these messages again.
    if (history && !messages.length) this.#ended.add(direction);
    await this.#draw(direction, messages);
    if (generation !== this.#generation) return;
    this.#isBusy = false;
    if (hit) this.#highlight(hit.MsgID);
  }

  #ask(range: string): Promise<{ Data?: readonly ChatMessageRecord[] } | undefined> {
    const { Kind, ID } = this.#scope as SearchScope;
    const command = Kind === "conf" ? CMD.cs_sync_conf_history : CMD.cs_sync_private_history;
    return askServer(this.#root, [command, ID, range]);
  }

  /** Draws messages above or below the others, and keeps the scroll position. */
  async #draw(direction: Direction, messages: ChatMessageRecord[]): Promise<void> {
    if (!messages.length) return;
    const { Kind, ID } = this.#scope as SearchScope;
    const id = Kind === "conf" ? this.#root.createHistoryUID(ID) : this.#root.createHistoryUIN(ID);
    this.#frame ??= this.#frames.get(id);
    this.#frame.show();
    const { element, container } = this.#frame;
    const [height, top] = [element.scrollHeight, element.scrollTop];
    const isDown = direction === "newer";
    const expectedCount = container.querySelectorAll("[Idx]").length + 1;
    for (const message of isDown ? messages : messages.toReversed()) {
      this.#drawn.add(message.Idx);
      const complete = this.#complete(message, isDown ? "foot" : "head");
      this.#root.$broadcast("messageFound", [ID, complete]);
      this.#root.$broadcast("historyMessage", [complete]);
    }
    const until = performance.now() + drawTimeoutMs;
    while (container.querySelectorAll("[Idx]").length < expectedCount && performance.now() < until) await nextFrame();
    await nextFrame();
    if (direction === "older") element.scrollTop = top + element.scrollHeight - height;
    else if (isDown) element.scrollTop = top;
  }

  #complete(message: ChatMessageRecord, place: "head" | "foot"): ChatMessageRecord {
    const { Kind, ID } = this.#scope as SearchScope;
    const author = Number(message.UINFrom ?? message.UIN);
    const Nick = message.Nick || this.#root.getDisplayName(author) || `UIN ${author}`;
    const partner = ovService.IM(author) ? ID : ovConst.UserInfo.UIN;
    const people = Kind === "conf" ? { UID: ID, UIN: author } : { UINFrom: author, UINTo: message.UINTo ?? partner };
    const flags = { History: true, noNotify: true, noScrollDown: true, __historyPlace: place } as const;
    const { UID: _uid, ...rest } = message;
    return { ...rest, ...people, ...flags, Nick };
  }

  #highlight(index: number): void {
    const message = this.#frame?.container.querySelector(`[Idx="${index}"]`);
    if (!message) return;
    message.scrollIntoView({ block: "center" });
    const body = message.querySelector<HTMLElement>(".msgWrap");
    if (body) makeTabStop(body);
    message.classList.add("ovMsgFlash");
    setTimeout(() => message.classList.remove("ovMsgFlash"), flashMs);
  }

  #loadMore(direction = 0): void {
    const element = this.#frame?.element;
    if (!element || this.#isBusy || !this.#drawn.size) return;
    const below = element.scrollHeight - element.clientHeight - element.scrollTop;
    const first = Math.min(...this.#drawn);
    if (direction <= 0 && element.scrollTop <= loadMarginPx && !this.#ended.has("older") && first > 1) {
      void this.#load("older", Math.max(first - pageSize, 1), first - 1);
      return;
    }
    const next = Math.max(...this.#drawn) + 1;
    const newest = this.#newest();
    if (direction >= 0 && below <= loadMarginPx && !this.#ended.has("newer") && !(newest && next > newest)) {
      void this.#load("newer", next, newest ? Math.min(next + pageSize - 1, newest) : next + pageSize - 1);
    }
  }
}

/**
 * As in the dialog, the arrow keys move between messages. Enter opens a message's menu, or the focused file or name in
 * it.
 */
function onKeydown(event: KeyboardEvent): void {
  const { key } = event;
  const target = event.target as HTMLElement;
  if (key === "Enter" && target.matches(".openOrDownloadFile, .quoteUserName")) target.click();
  if (!target.matches(".msgWrap")) return;
  if (key === "Enter") {
    const { left: clientX, bottom: clientY } = target.getBoundingClientRect();
    target.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX, clientY }));
  } else if (key === "ArrowUp" || key === "ArrowDown") {
    const all = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>(".msgWrap")];
    const next = all[all.indexOf(target) + (key === "ArrowUp" ? -1 : 1)];
    if (next) makeTabStop(next).focus();
  } else return;
  event.preventDefault();
}

/** Makes this message the one that Tab reaches from the list of hits. */
function makeTabStop(message: HTMLElement): HTMLElement {
  const others = message.closest(".ov-frame")?.querySelectorAll<HTMLElement>(".msgWrap[tabindex='0']");
  for (const other of others ?? []) other.tabIndex = -1;
  message.tabIndex = 0;
  return message;
}

const nextFrame = () => new Promise((resolve) => setTimeout(resolve, 16));

/** Builds a message from the data of the hit. */
function messageOf({
  MsgID,
  SenderUIN,
  NormalizedMessage,
  MessageText,
  Snippet,
  SnippetParts,
  MsgType,
  DateUTC,
}: Hit): ChatMessageRecord {
  return {
    Idx: MsgID,
    UIN: SenderUIN,
    UINFrom: SenderUIN,
    Msg: NormalizedMessage?.RenderText || MessageText || Snippet || SnippetParts.map(({ Text }) => Text).join(""),
    MsgType: (MsgType || CMD.msgType.TEXT) as MessageType,
    Mod: 0,
    dtUTC: DateUTC,
    dt: ovService.utcTime(DateUTC),
  };
}

/** Shown in the pane until a hit is chosen. */
export const contextHint = () => text("historySearch.choose");
