/** Draws the messages of every dialog into its frame, and does what those say that change an earlier one. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { OvLoadingImages } from "../../../modules/ovtools/files/ovLoadingImages.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovPlayerInit } from "../../../modules/ovtools/ovMediaPlayer/controls.ts";
import { authorOf, type ChatMessageRecord, partnerOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { can, isOfKind, type TypesOf } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { drawMessage } from "../../../modules/ovtools/ovRenderer/ovMessageParser.ts";
import { reactionCodes } from "../../../modules/ovtools/ovRenderer/reactions.ts";
import { paragraphs } from "../../../modules/ovtools/ovRenderer/textMarkup.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { shortened } from "../../ui/markup.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { findLoadedMessage } from "../outbox/serverRequests.ts";
import { ovConst } from "../ovConst.ts";
import { type MessageFrame, OvFramesList } from "../ovFramesList.ts";
import { isReadingNewest, openOrOffer } from "../userAttention.ts";
import { changeReactions, deletedMessage, editMessage, redrawText } from "./changes.ts";
import { colorCode } from "./codeColors.ts";
import { dropOldMessages } from "./frameVirtualization.ts";
import { groupingMinutes, regroup, removeNode } from "./grouping.ts";
import type { Item } from "./items.ts";
import { listenToMessages } from "./listeners.ts";
import { drawLocalNotice, keepNewestOnline } from "./localNotices.ts";
import { createNameResolver } from "./nameResolver.ts";
import { messageItem, moveMarks, nodeId, type Surroundings } from "./nodes.ts";
import { drawNotice, noticeItem } from "./notices.ts";
import { type NotificationContent, notify, openOnMessage } from "./notify.ts";
import type { Notice, RenderedMessage, ScrollFrame } from "./records.ts";
import { RenderQueue } from "./renderQueue.ts";
import { effects, signals } from "./signals.ts";

const types = CMD.msgType;

type Change = (frame: MessageFrame, message: ChatMessageRecord, isLive: boolean) => void;

type Placed = Pick<ChatMessageRecord, "History" | "UpSync" | "__historyPlace" | "noScrollDown">;

export class OvMessageRender {
  /** The frames of all dialogs. They are filled from the start; the conversation view shows them. */
  readonly framesList = new OvFramesList();
  /** Set by the conversation view. */
  scrollDown: ScrollFrame | undefined;

  readonly #root: RootScope;
  readonly #queue: RenderQueue;
  readonly #getDisplayName: (uin: number) => string;
  readonly #pictures: OvLoadingImages;
  #historyFrames: OvFramesList | undefined;
  /** The settings under which each frame was drawn. */
  readonly #drawnBy = new WeakMap<MessageFrame, string>();
  /** History comes with its edits and reactions made. */
  readonly #changes: Record<TypesOf<"change">, Change> = {
    [types.ADM_DELETE_MESSAGE]: (frame, message) => this.#delete(frame, message),
    [types.TEXT_MODIFY]: (frame, message, isLive) => isLive && this.#edit(frame, message),
    [types.REACTION]: (frame, message, isLive) => isLive && this.#react(frame, message),
  };
  /** Messages of history that are deleted for this user alone, and are still to come: history begins with the newest. */
  readonly #deleted = new Set<string>();
  /** Frames in which messages have another size now. To scroll has the page laid out, so it waits for the last change. */
  readonly #resized = new Set<string>();
  readonly #follow = scheduleDraw(() => {
    for (const id of this.#resized) this.scrollDown?.(id, { smooth: true });
    this.#resized.clear();
  });

  constructor(root: RootScope) {
    this.#root = root;
    this.#pictures = new OvLoadingImages(root);
    this.#getDisplayName = createNameResolver(root, () => this.#queue.flush());
    this.#queue = new RenderQueue((frame, scroll) => {
      clearTimeout(frame.uploadHistoryTimer ?? undefined);
      frame.uploadHistoryTimer = null;
      if (!scroll) return;
      this.scrollDown?.(frame.id, { smooth: true });
      dropOldMessages(root, frame);
    });
    ovPlayerInit(document.body);
    listenToMessages(root, (frameId) => this.scrollDown?.(frameId));
    root.$on("addChatMessage", (_event, [message]) => this.chatMessage(message));
    root.$on("historyMessage", (_event, [message]) => this.chatMessage(message));
    root.$on("setHistoryContext", (_event, [frames]) => {
      this.#historyFrames = frames;
    });
    root.$on("addCustomMSG", (_event, [notice]) => this.customMessage(notice));
    root.$on("showNotifyMessage", (_event, news) => this.showNotify(...news));
    root.$on("clearPrivateMessages", (_event, [uin, indexes, all]) => this.#clear(root.createUIN(uin), indexes, all));
    root.$on("clearConfMessages", (_event, [uid, indexes, all]) => this.#clear(root.createUID(uid), indexes, all));
    root.$on("updateMessagesState", (_event, [uin]) => this.#updateMarks(uin));
    root.$on("mark_private_got_notify", (_event, [uin]) => this.#updateMarks(uin));
    root.$on("on_private_read_notify", (_event, [{ UIN }]) => this.#updateMarks(UIN));
    root.$on("on_mainWindowFocused", () => {
      const frame = this.framesList.get(root.GetChatTypeID(), true);
      if (frame?.isShown) frame.fadeBadges();
    });
  }

  /** Draws a message, or does what it says. One that can't be drawn harms no other. */
  chatMessage(message: ChatMessageRecord): void {
    try {
      this.#take(message);
    } catch (error) {
      console.error("This message could not be drawn:", message, error);
    }
  }

  #take(message: ChatMessageRecord): void {
    const { MsgType } = message;
    if (isOfKind(MsgType, "nothing")) return;
    if (isOfKind(MsgType, "signal")) {
      signals[MsgType](this.#root, message);
      return;
    }
    const frame = this.#frameOf(message.UID, partnerOf(message), message.__historyPlace !== undefined);
    const isLive = !message.History && !message.UpSync;
    if (isOfKind(MsgType, "change")) {
      const change = this.#changes[MsgType];
      change(frame, message, isLive);
      const found = isLive && this.#historyFrames?.get(`H${frame.id}`, true);
      if (found) change(found, message, isLive);
    } else if (isOfKind(MsgType, "message")) this.#draw(frame, message, isLive);
    else this.#drawNotice(frame, message, isLive);
  }

  #draw(frame: MessageFrame, message: ChatMessageRecord, isLive: boolean): void {
    const { UID, Idx, Mod, Nick, MsgType } = message;
    const isConference = UID !== undefined;
    // Who has written goes on elsewhere while it is on its way: his next words belong there.
    if (isLive && !ovService.IM(authorOf(message))) openOnMessage(this.#root, frame.id, isConference);
    if (Mod === CMD.msgMods.DELETED || this.#deleted.delete(`${frame.id}-${Idx}`)) return;
    effects[MsgType]?.(this.#root, message);

    const uin = authorOf(message);
    const getDisplayName = this.#getDisplayName;
    const nick = Nick || getDisplayName(uin);
    const drawn = drawMessage(message, { msgIdx: Idx, uin, nick, getDisplayName });
    this.#add(frame, message, {
      ...messageItem(message, drawn, this.#surroundings(frame)),
      placed: (node) => this.#finish(frame, node, !isLive),
    });
    if (isLive) this.#tell(message, { text: drawn.notifyText ?? "", title: nick });
  }

  #finish(frame: MessageFrame, node: HTMLElement, isHistory: boolean): void {
    colorCode(node);
    this.#pictures.watch(node);
    this.#tellPlugins("new", frame, node, isHistory);
  }

  #drawNotice(frame: MessageFrame, message: ChatMessageRecord, isLive: boolean): void {
    effects[message.MsgType]?.(this.#root, message);
    const notice = drawNotice(message, { getDisplayName: this.#getDisplayName });
    if (!notice) return;
    const { Idx } = message;
    const item = noticeItem(notice, { ...message, uin: authorOf(message), id: nodeId(message, Idx), index: Idx });
    this.#add(frame, message, item);
    if (isLive && notice.news) this.#tell(message, notice.news);
  }

  /** Draws a notice of the client's own. */
  customMessage(notice: Notice): void {
    if (!notice.isTechMsg) {
      this.#addLocal(notice);
      return;
    }
    const { ID = 0, Place, StayOnTop, Msg = "", Text = Msg } = notice;
    const isPrivate = Place === 1;
    this.#addLocal({ ...notice, ...(isPrivate ? { UIN: ID, UID: undefined } : { UID: ID }) });
    const open = () => void this.#root.$broadcast(isPrivate ? "OpenPrivate" : "OpenConf", [ID]);
    // Nothing in the lists tells of it.
    openOrOffer(this.#root, open, shortened(paragraphs(Text), 200), "notice");
    if (StayOnTop) tellHost(CMD.ce_show_on_top);
  }

  #addLocal(notice: Notice): void {
    const uin = notice.UIN ?? 0;
    const frame = this.#frameOf(notice.UID, uin);
    const drawn = drawLocalNotice(notice);
    const item = noticeItem(drawn, { ...notice, uin });
    if (notice.inOnline) item.placed = (node) => keepNewestOnline(uin, node);
    this.#add(frame, notice, item);
    if (drawn.news && !notice.History) this.#tell(notice, drawn.news);
  }

  /** Tells the user of a message by sound and a notification of the system, as the settings have it. */
  showNotify(show: boolean, text: string, title: string, isConference: boolean, id?: number, noBlink = false): void {
    if (show) notify(this.#root, { text, title, isConference, id, noBlink });
  }

  /** Nobody is told of what he wrote himself. */
  #tell(message: ChatMessageRecord | Notice, news: Pick<NotificationContent, "text" | "title">): void {
    const author = authorOf(message);
    if (ovService.IM(author) || message.noNotify || ("noUpdateCounter" in message && message.noUpdateCounter)) return;
    const { UID, noBlink } = message;
    notify(this.#root, { ...news, isConference: UID !== undefined, id: UID ?? author, noBlink });
  }

  /** `isFound`: for the search in the history. What a dialog loads meanwhile still goes to the dialog. */
  #frameOf(uid: number | undefined, uin: number, isFound = false): MessageFrame {
    const root = this.#root;
    const frames = (isFound && this.#historyFrames) || this.framesList;
    const [privateId, conferenceId] = isFound
      ? [root.createHistoryUIN, root.createHistoryUID]
      : [root.createUIN, root.createUID];
    const id = uid === undefined ? privateId(uin) : conferenceId(uid);
    const known = frames.get(id, true);
    if (known) return known;
    const frame = frames.create(id);
    if (!isFound) frame.hide();
    return frame;
  }

  #add(frame: MessageFrame, record: Placed, item: Item): void {
    const { History, UpSync, __historyPlace, noScrollDown } = record;
    const atHead = __historyPlace ? __historyPlace === "head" : Boolean(History || UpSync);
    if (!this.#drawnBy.has(frame)) this.#drawnBy.set(frame, displaySettings());
    this.#queue.add(frame, item, { atHead, scroll: !(History && noScrollDown) });
  }

  #surroundings({ id, chatType }: MessageFrame): Surroundings {
    const { QAllowConfReactions, QAllowPrivateReactions } = CMD.RS;
    return {
      mayReact: ovService.checkRights(chatType === "UID" ? QAllowConfReactions : QAllowPrivateReactions),
      getDisplayName: this.#getDisplayName,
      marksOf: (partner) => this.#root.$broadcast("getMyMessagesState", [partner]),
      isRead: isReadingNewest(this.#root, id),
    };
  }

  #edit(frame: MessageFrame, message: ChatMessageRecord): void {
    this.#queue.flush();
    const node = editMessage(frame, message, this.#getDisplayName);
    if (!node) return;
    this.#tellPlugins("edited", frame, node);
    this.#keepEnd(frame);
  }

  #react(frame: MessageFrame, message: ChatMessageRecord): void {
    this.#queue.flush();
    changeReactions(frame, message, this.#surroundings(frame));
    // The first one takes a line of its own.
    this.#keepEnd(frame);
  }

  /** Whoever reads at the end stays there. A frame out of view knows its place by itself. */
  #keepEnd({ id, isShown }: MessageFrame): void {
    if (!isShown) return;
    this.#resized.add(id);
    this.#follow();
  }

  #delete(frame: MessageFrame, message: ChatMessageRecord): void {
    const comesFirst = message.History && message.__historyPlace !== "foot";
    if (!comesFirst) this.#queue.flush();
    const found = deletedMessage(frame, message);
    if (typeof found === "number") {
      if (message.History) this.#deleted.add(`${frame.id}-${found}`);
    } else if (found) {
      this.#tellPlugins("removed", frame, found);
      // The notification is about the last one. It may wait on the desktop for hours.
      if (!found.nextElementSibling) tellHost(CMD.ce_hide_notify, frame.id);
      // Whoever has begun to answer it doesn't quote it any more.
      found.setAttribute("data-deleted", "");
      removeNode(found);
    }
  }

  #tellPlugins(state: RenderedMessage["state"], { id }: MessageFrame, node: HTMLElement, history = false): void {
    const number = (element: Element | null, name: string) => Number(element?.getAttribute(name) ?? -1);
    const msgType = number(node.querySelector(".msgWrap"), "type");
    if (!can(msgType, "plugins") || this.#root.isHistoryFrame(id)) return;
    const uin = number(node, "uin");
    const about = { state, frame: id, msgIdx: number(node, "Idx"), msgType, uin, own: ovService.IM(uin), history };
    this.#root.$broadcast("pluginClient.messageRendered", [state === "removed" ? about : { ...about, node }]);
  }

  #clear(frameId: string, indexes: readonly number[], all: boolean): void {
    const frame = this.framesList.get(frameId, true);
    if (!frame) return;
    if (all) {
      this.clearFrameState(frameId);
      frame.clear();
    } else {
      this.removeMsgList(frame, indexes);
    }
  }

  /** Takes the oldest messages out of a frame, by their numbers, and with them the notices in between. */
  removeMsgList({ container }: MessageFrame, indexes: readonly number[]): void {
    this.#queue.flush();
    const old = new Set(indexes.map(String));
    let isOld = false;
    for (const node of [...container.children].reverse()) {
      const index = node.getAttribute("Idx");
      isOld ||= index !== null && old.has(index);
      if (index === null ? isOld : old.has(index)) removeNode(node);
    }
  }

  /** The partner has received or read own messages. */
  #updateMarks(partner: number): void {
    const frame = this.framesList.get(this.#root.createUIN(partner), true);
    const marks = frame && this.#root.$broadcast("getMyMessagesState", [partner]);
    if (marks) moveMarks(frame.container, marks);
  }

  /** The sixteen reactions in the order of the picker, as hexadecimal code points. */
  getReactionCodes(): readonly string[] {
    return reactionCodes;
  }

  /** Forgets what waits to be drawn in a frame that was emptied. */
  clearFrameState(frameId: string): void {
    const frame = this.#find(frameId);
    if (!frame) return;
    this.#queue.drop(frame);
    this.#drawnBy.delete(frame);
  }

  /** Whether the frame was drawn under other settings. */
  needsRegroup(frameId: string): boolean {
    const frame = this.#find(frameId);
    return frame !== undefined && (this.#drawnBy.get(frame) ?? displaySettings()) !== displaySettings();
  }

  /** Draws and groups a frame anew, which must be in view. */
  regroupFrame(frameId: string): void {
    const frame = this.#find(frameId);
    if (!frame?.isShown || !frame.element.offsetHeight) return;
    regroup(frame.element, frame.container, () => this.#redraw(frame));
    this.#drawnBy.set(frame, displaySettings());
  }

  #redraw(frame: MessageFrame): void {
    for (const node of frame.container.querySelectorAll<HTMLElement>(":scope > [Idx]")) {
      const message = findLoadedMessage(this.#root, frame.id, Number(node.getAttribute("Idx")));
      if (!message || !isOfKind(message.MsgType, "message")) continue;
      redrawText(node, message, this.#getDisplayName);
      this.#finish(frame, node, true);
    }
  }

  #find(frameId: string): MessageFrame | undefined {
    return this.framesList.get(frameId, true) ?? this.#historyFrames?.get(frameId, true);
  }
}

/** All on which the look of a message depends. */
function displaySettings(): string {
  const { SysEventsEnableEmotions, EmbedSocialSnippets, SysEventsShowImagesInChat, SysEventsImagesThumbsSize } =
    ovConst.ClientSettings;
  const texts = [SysEventsEnableEmotions, EmbedSocialSnippets, SysEventsShowImagesInChat, SysEventsImagesThumbsSize];
  return [groupingMinutes(), ...texts.map(Number)].join();
}
