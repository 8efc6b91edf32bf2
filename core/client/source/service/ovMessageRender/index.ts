/** Draws the messages of every dialog into its frame, and applies those that change an earlier one. */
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
  /** The frames of all dialogs. They are filled even before the conversation view shows them. */
  readonly framesList = new OvFramesList();
  /** Set by the conversation view. */
  scrollDown: ScrollFrame | undefined;

  readonly #root: RootScope;
  readonly #queue: RenderQueue;
  readonly #getDisplayName: (uin: number) => string;
  readonly #pictures: OvLoadingImages;
  #historyFrames: OvFramesList | undefined;
  /** The display settings with which each frame was drawn. */
  readonly #drawnBy = new WeakMap<MessageFrame, string>();
  /** Edits and reactions are only applied to live messages: the server has already applied them to the history. */
  readonly #changes: Record<TypesOf<"change">, Change> = {
    [types.ADM_DELETE_MESSAGE]: (frame, message) => this.#delete(frame, message),
    [types.TEXT_MODIFY]: (frame, message, isLive) => isLive && this.#edit(frame, message),
    [types.REACTION]: (frame, message, isLive) => isLive && this.#react(frame, message),
  };
  /**
   * The indexes of deleted messages. The history still has those that were deleted for this user only, and loads them
   * after their deletion, or again when the user scrolls back or searches.
   */
  readonly #deleted = new WeakMap<MessageFrame, Set<number>>();
  /**
   * Frames whose messages have changed their height. They are scrolled once after the current task, since scrolling
   * forces a layout.
   */
  readonly #resized = new Set<string>();
  readonly #scrollResized = scheduleDraw(() => {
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
    root.$on("showNotifyMessage", (_event, notification) => this.showNotify(...notification));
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

  /** Inserts the messages that wait for their batch. */
  drawPending(): void {
    this.#queue.flush();
  }

  /** Draws or applies a message. Errors are logged, so that a broken message doesn't stop the others. */
  chatMessage(message: ChatMessageRecord): void {
    try {
      this.#handle(message);
    } catch (error) {
      console.error("This message could not be drawn:", message, error);
    }
  }

  #handle(message: ChatMessageRecord): void {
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
    // Not for own messages: the user may have moved on to another dialog while the message was sent, and goes on typing
    // there.
    if (isLive && !ovService.IM(authorOf(message))) openOnMessage(this.#root, frame.id, isConference);
    if (Mod === CMD.msgMods.DELETED || this.#deleted.get(this.#dialogOf(frame))?.has(Idx)) return;
    effects[MsgType]?.(this.#root, message);

    const uin = authorOf(message);
    const getDisplayName = this.#getDisplayName;
    const nick = Nick || getDisplayName(uin);
    const drawn = drawMessage(message, { msgIdx: Idx, uin, nick, getDisplayName });
    this.#add(frame, message, {
      ...messageItem(message, drawn, this.#surroundings(frame)),
      onInserted: (node) => this.#finish(frame, node, !isLive),
    });
    if (isLive) this.#notifyUser(message, { text: drawn.notifyText ?? "", title: nick });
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
    if (isLive && notice.notification) this.#notifyUser(message, notice.notification);
  }

  /** Draws a notice that the client itself has created, or one of the server's technicians. */
  customMessage(notice: Notice): void {
    if (!notice.isTechMsg) {
      this.#addLocal(notice);
      return;
    }
    const { ID = 0, Place, StayOnTop, Msg = "", Text = Msg } = notice;
    const isPrivate = Place === 1;
    this.#addLocal({ ...notice, ...(isPrivate ? { UIN: ID, UID: undefined } : { UID: ID }) });
    // Such a notice doesn't appear in the list of dialogs, so it is offered as a card.
    const target = `${isPrivate ? "UIN" : "UID"}-${ID}`;
    const open = () => void this.#root.$broadcast(isPrivate ? "OpenPrivate" : "OpenConf", [ID]);
    openOrOffer(this.#root, { kind: "notice", target, text: paragraphs(Text), open });
    if (StayOnTop) tellHost(CMD.ce_show_on_top);
  }

  #addLocal(notice: Notice): void {
    const uin = notice.UIN ?? 0;
    const frame = this.#frameOf(notice.UID, uin);
    const drawn = drawLocalNotice(notice);
    const item = noticeItem(drawn, { ...notice, uin });
    if (notice.inOnline) item.onInserted = (node) => keepNewestOnline(uin, node);
    this.#add(frame, notice, item);
    if (drawn.notification && !notice.History) this.#notifyUser(notice, drawn.notification);
  }

  /** Plays the sound and shows the system notification for a message, as the settings say. */
  showNotify(show: boolean, text: string, title: string, isConference: boolean, id?: number, noBlink = false): void {
    if (show) notify(this.#root, { text, title, isConference, id, noBlink });
  }

  /** Notifies the user of a message, unless it is their own. */
  #notifyUser(message: ChatMessageRecord | Notice, notification: Pick<NotificationContent, "text" | "title">): void {
    const author = authorOf(message);
    if (ovService.IM(author) || message.noNotify || ("noUpdateCounter" in message && message.noUpdateCounter)) return;
    const { UID, noBlink } = message;
    notify(this.#root, { ...notification, isConference: UID !== undefined, id: UID ?? author, noBlink });
  }

  /**
   * Returns the frame for a message. `isFound` is for results of the history search; what the dialog itself loads
   * meanwhile still goes into the dialog.
   */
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
    changeReactions(frame, message, this.#surroundings(frame), () => this.#react(frame, message));
    // The first reaction adds a line to the message.
    this.#keepEnd(frame);
  }

  /**
   * Keeps the frame scrolled to its end if the user is there. A frame out of view restores its scroll position by
   * itself.
   */
  #keepEnd({ id, isShown }: MessageFrame): void {
    if (!isShown) return;
    this.#resized.add(id);
    this.#scrollResized();
  }

  #delete(frame: MessageFrame, message: ChatMessageRecord): void {
    const comesFirst = message.History && message.__historyPlace !== "foot";
    if (!comesFirst) this.#queue.flush();
    const { index, node } = deletedMessage(frame, message) ?? {};
    if (!index) return;
    const dialog = this.#dialogOf(frame);
    this.#deleted.set(dialog, (this.#deleted.get(dialog) ?? new Set()).add(index));
    if (!node) return;
    this.#tellPlugins("removed", frame, node);
    // The system notification shows the latest message, and may stay on the desktop for hours.
    if (!node.nextElementSibling) tellHost(CMD.ce_hide_notify, frame.id);
    // Tells an answer in progress to drop its quote.
    node.setAttribute("data-deleted", "");
    removeNode(node);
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

  /** Removes the oldest messages from a frame by their indexes, together with the notices between them. */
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

  /** Called when the partner has received or read the user's messages. */
  #updateMarks(partner: number): void {
    const frame = this.framesList.get(this.#root.createUIN(partner), true);
    const marks = frame && this.#root.$broadcast("getMyMessagesState", [partner]);
    if (marks) moveMarks(frame.container, marks);
  }

  /** Returns the sixteen reactions in the order of the picker, as hexadecimal code points. */
  getReactionCodes(): readonly string[] {
    return reactionCodes;
  }

  /** Drops the pending messages of a frame that was emptied. */
  clearFrameState(frameId: string): void {
    const frame = this.#find(frameId);
    if (!frame) return;
    this.#queue.drop(frame);
    this.#drawnBy.delete(frame);
    this.#deleted.delete(frame);
  }

  /** Whether the display settings have changed since the frame was drawn. */
  needsRegroup(frameId: string): boolean {
    const frame = this.#find(frameId);
    return frame !== undefined && (this.#drawnBy.get(frame) ?? displaySettings()) !== displaySettings();
  }

  /** Draws and groups a frame again. Does nothing if it isn't visible. */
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

  /** Returns the dialog's own frame for that of the history search, whose ID has an "H" before it. */
  #dialogOf(frame: MessageFrame): MessageFrame {
    return this.framesList.get(frame.id.replace(/^H/, ""), true) ?? frame;
  }

  #find(frameId: string): MessageFrame | undefined {
    return this.framesList.get(frameId, true) ?? this.#historyFrames?.get(frameId, true);
  }
}

/** All settings on which the look of a message depends, as a key for comparison. */
function displaySettings(): string {
  const { SysEventsEnableEmotions, EmbedSocialSnippets, SysEventsShowImagesInChat, SysEventsImagesThumbsSize } =
    ovConst.ClientSettings;
  const texts = [SysEventsEnableEmotions, EmbedSocialSnippets, SysEventsShowImagesInChat, SysEventsImagesThumbsSize];
  return [groupingMinutes(), ...texts.map(Number)].join();
}
