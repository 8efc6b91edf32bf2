/**
 * Sends messages so that none is lost or doubled. Each one is pending, and on disk, until the server echoes it. After a
 * reconnect, a restart, a refusal or a timeout the outbox compares the pending messages with the server's history
 * (`reconcile`): texts that the server lacks return to the draft of their dialog, files are resent.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { userKey } from "../../../modules/ovtools/other/ovStorage.ts";
import { authorOf, type ChatMessageRecord, dialogOf } from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import { isDialogShown } from "../userAttention.ts";
import { Drafts, joinLines } from "./drafts.ts";
import {
  contentOf,
  createBody,
  createReplyBody,
  createTextBody,
  type OutgoingBody,
  originalIndex,
  toCrlf,
} from "./outgoingBody.ts";
import {
  type ForwardRequest,
  isGivenUp,
  type MessageRelation,
  type PendingMessage,
  PendingMessages,
} from "./pendingMessages.ts";
import { createPendingStrip } from "./pendingStrip.ts";
import {
  fetchOwnMessages,
  findLoadedMessage,
  isListedDialog,
  latestIndex,
  sendForwardRequest,
  sendToServer,
} from "./serverRequests.ts";
import { createUnsentNotifier } from "./unsentNotifier.ts";
import { UserStorage } from "./userStorage.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /**
     * Sends a message of any type to a dialog ("UIN-12", "UID-3"), which need not be open. Without a connection it is
     * sent after the next login. Resolves when the message is on disk. A caller that keeps its own record until then
     * can find the message's `origin` in `recentOrigins` after a crash.
     */
    sendMessage(dialog: string, body: OutgoingBody, origin?: string): Promise<void>;
  }
  interface PageEvents {
    /** Called after every login, the first one and each reconnect, when the dialogs are up to date. */
    restoreMessage(): void;
    /** A file, folder or recording was sent to the dialog. */
    messageSent(dialog: string): void;
    /** The server has refused a message that wasn't typed. It stays on disk until the user resends or discards it. */
    messageRefused(message: RefusedMessage): void;
  }
}

export interface RefusedMessage {
  dialog: string;
  body: OutgoingBody;
  resend(): void;
  discard(): void;
  /** Aborted when the message turns out to be delivered after all. */
  delivered: AbortSignal;
}

export interface Outbox {
  readonly drafts: Drafts;
  /** Sends the text and clears the draft. Returns false without a connection: the text stays in the draft. */
  sendText(dialog: string, text: string, relation: MessageRelation): boolean;
  /** Has the server forward a message, with an optional comment. Calls `onForwarded` when all dialogs have it. */
  forward(from: string, index: number, dialogs: readonly string[], comment: string, onForwarded: () => void): void;
  /** Whether a typed message to the dialog is in flight. */
  isSending(dialog: string): boolean;
  /** The `origin` of the latest messages that were sent with one. */
  recentOrigins(): Promise<readonly string[]>;
  /** Called when the user sees the draft of the dialog. */
  markSeen(dialog: string): void;
  /**
   * Called when the user has lost access to a dialog. Its history can't be checked any more, so messages in flight
   * return to the draft.
   */
  returnToDraft(dialog: string): void;
}

type NewMessage = Pick<PendingMessage, "dialog" | "body" | "text" | "reply" | "edit" | "forwarded">;

/** What is stored in the user's profile. */
interface StoredOutbox {
  sent: readonly PendingMessage[];
  /** Dialogs with a returned text that the user has not seen yet. */
  unseen: readonly string[];
  origins?: readonly string[];
}

const storageKey = "outbox-";
/** Callers delete their own record once `sendMessage` resolves, so a crash only ever needs the last few. */
const maxOrigins = 50;
/** If the server hasn't echoed a message by then, its history is checked. */
const deliveryTimeoutMs = 20_000;
/** How long after sending a returned text can still be delivered late. */
const lateDeliveryMs = 3_600_000;

/** Whether the message can return to the draft of its dialog. The comment of a forwarded message can't. */
const isTyped = (message: PendingMessage): message is PendingMessage & { text: string } =>
  message.text !== undefined && !message.forwarded;

const serverNow = () => Date.now() - ovConst.serverClock.offsetMs;

export function createOutbox(root: RootScope): Outbox {
  const storage = new UserStorage(root);
  root.userStorage = storage;
  const drafts = new Drafts(root, storage);
  const pending = new PendingMessages();
  const pendingStrip = createPendingStrip(pending);
  const unsentNotifier = createUnsentNotifier(root);
  /** The index of the user's newest message in each dialog. */
  const latestOwnIndex = new Map<string, number>();
  /**
   * Messages of this session that may not have arrived: the server has refused something since, or the echo is late.
   */
  const uncertain = new WeakSet<PendingMessage>();
  /** Called when a message has been forwarded to all its dialogs. */
  const forwardCallbacks = new WeakMap<ForwardRequest, () => void>();
  const resendOffers = new WeakMap<PendingMessage, AbortController>();
  /** Dialogs in which the user tried to send a text without a connection. */
  const unsentOffline = new Set<string>();
  /** The dialogs whose history is being checked, with the session in which the check began. */
  const reconciling = new Map<string, string>();
  /** The session whose dialogs are up to date. Before that, the page may still list conferences that have ended. */
  let syncedSession = "";
  let loadedUser = "";
  let loading: Promise<void> | undefined;
  let isLoaded = false;
  let origins: readonly string[] = [];

  // A login has begun. If it is another user's, everything of the previous user is dropped.
  root.$on("setPrivatDialogsIdx", () => {
    const user = userKey();
    if (user === loadedUser) return;
    loadedUser = user;
    isLoaded = false;
    for (const part of [storage, drafts, pending, unsentNotifier]) part.clear();
    unsentOffline.clear();
    pendingStrip.refresh();
    latestOwnIndex.clear();
    origins = [];
    loading = load(user);
  });

  async function load(user: string): Promise<void> {
    const stored = (await storage.read(storageKey)) as StoredOutbox | null;
    if (user !== loadedUser) return;
    pending.list = [...(stored?.sent ?? []), ...pending.list];
    origins = [...(stored?.origins ?? []), ...origins];
    for (const dialog of stored?.unseen ?? []) unsentNotifier.restore(dialog);
    isLoaded = true;
    save();
  }

  /** Writes nothing before the stored messages are loaded, which would overwrite them. */
  function save(): void {
    pendingStrip.refresh();
    const stored: StoredOutbox = { sent: pending.list, unseen: [...unsentNotifier.dialogs], origins };
    const isEmpty = Object.values(stored).every(({ length }) => !length);
    if (isLoaded) storage.set(storageKey, isEmpty ? "" : stored);
  }

  function send(unsent: NewMessage): void {
    const message = addPending(unsent);
    // The host handles the write before the command, so the message is on disk before the server gets it. After a crash
    // at any moment, the next start finds it.
    void storage.flush();
    if (!message.session) return;
    if (isTyped(message) || message.session !== syncedSession || canReach(message.dialog)) {
      sendToServer(root, message);
    } else {
      // The server would refuse each of many files with an error of its own.
      uncertain.add(message);
      void reconcile(message.dialog);
    }
  }

  /** Whether messages can be sent to the dialog and its history can be read: in a conference, only by members. */
  const canReach = (dialog: string) => readDialogId(dialog)?.type === "UIN" || isListedDialog(root, dialog);

  function addPending(unsent: NewMessage): PendingMessage {
    const { dialog } = unsent;
    const message: PendingMessage = {
      ...unsent,
      session: ovConst.LoggedIn ? ovConst.SessionID : "",
      time: serverNow(),
      after: Math.max(latestIndex(root, dialog), latestOwnIndex.get(dialog) ?? 0),
    };
    pending.add(message);
    save();
    if (message.text !== undefined || message.forwarded) pendingStrip.track(message);
    setTimeout(() => {
      const inFlight = pending.inFlight(dialog);
      if (!inFlight.includes(message)) return;
      // Later messages are checked as well, so that returned texts keep their order.
      for (const other of inFlight) uncertain.add(other);
      void reconcile(dialog);
    }, deliveryTimeoutMs);
    return message;
  }

  function resendMessage(message: PendingMessage): void {
    const { dialog, body, text, forwarded } = message;
    pending.remove(message);
    send({ dialog, body, text, forwarded });
  }

  /** If the message is the user's own, acknowledges the pending one. Messages from their other clients match none. */
  function onIncomingMessage(message: ChatMessageRecord): void {
    if (!ovService.IM(authorOf(message))) return;
    const dialog = dialogOf(message);
    latestOwnIndex.set(dialog, message.Idx);
    const confirmed = pending.acknowledge(dialog, message, ovConst.SessionID);
    if (confirmed) {
      onDelivered(confirmed);
      save();
    } else if (message.MsgType === CMD.msgType.FORWARD) {
      // If the message was forwarded here twice, only the history tells which of the two this is.
      reconcileInFlight();
    }
  }

  /**
   * Removes every copy that the client still has of a delivered message: the returned text or the offer to resend it.
   */
  function onDelivered(message: PendingMessage): void {
    resendOffers.get(message)?.abort();
    const { dialog, isBack, edit, text = contentOf(message.body), forwarded } = message;
    if (forwarded && !pending.list.some((other) => other.forwarded === forwarded)) forwardCallbacks.get(forwarded)?.();
    // The text had been returned to the draft before it was delivered.
    if (isBack && edit) drafts.removeEdit(dialog, { index: edit, text });
    else if (isBack) drafts.removeText(dialog, text);
  }

  /** The messages of a dialog for which only the server's history can tell whether they were delivered. */
  function findUnresolved(dialog: string, session: string): PendingMessage[] {
    return pending.list.filter((message) => {
      const isOfEarlierSession = message.session !== "" && message.session !== session;
      return message.dialog === dialog && (isOfEarlierSession || (uncertain.has(message) && !isGivenUp(message)));
    });
  }

  /**
   * Compares the pending messages of a dialog with the server's history, and returns or resends those that it lacks. If
   * the server doesn't answer, they stay pending.
   */
  async function reconcile(dialog: string): Promise<void> {
    const session = ovConst.SessionID;
    const unresolved = findUnresolved(dialog, session);
    if (!unresolved.length || !session || session !== syncedSession || reconciling.get(dialog) === session) return;
    if (!canReach(dialog)) {
      // Typed messages return to the draft when the conference is removed (`returnToDraft`).
      const others = unresolved.filter((message) => !isTyped(message) && !isGivenUp(message));
      for (const message of others) message.session = session;
      if (others.length) returnLost(dialog, others, []);
      return;
    }
    reconciling.set(dialog, session);
    // The server may have closed the dialog when it refused the message. Then there is no history to check.
    const isRefused =
      !isListedDialog(root, dialog) && unresolved.every((message) => message.session === session || isGivenUp(message));
    const history = isRefused ? [] : await fetchOwnMessages(root, dialog, unresolved);
    await drafts.whenLoaded(dialog);
    if (ovConst.SessionID !== session) return;
    reconciling.delete(dialog);
    if (history) {
      const before = pending.list;
      const lost = pending.reconcile(dialog, unresolved, history);
      for (const message of before) if (!pending.list.includes(message)) onDelivered(message);
      returnLost(dialog, lost, history);
      for (const message of unresolved) message.session = session;
    }
    // The server didn't answer, or has refused something in the meantime.
    if (findUnresolved(dialog, session).length) void reconcile(dialog);
  }

  function returnLost(dialog: string, lost: readonly PendingMessage[], history: readonly ChatMessageRecord[]): void {
    for (const message of lost) if (!isTyped(message)) resendOrOffer(message);
    const typed = lost.filter(isTyped);
    const texts: typeof typed = [];
    for (const message of typed) {
      const { edit, text } = message;
      message.isBack = true;
      const targetExists = history.some(({ Idx, Mod }) => Idx === edit && Mod !== CMD.msgMods.DELETED);
      // If the edited message is gone, the edit returns as a new text.
      if (edit && targetExists) drafts.addEdit(dialog, { index: edit, text });
      else texts.push(message);
    }
    if (texts.length) {
      const relation = texts.length === 1 ? { reply: texts[0]?.reply } : {};
      drafts.prependText(dialog, joinLines(...texts.map(({ text }) => text)), relation);
    }
    if (typed.length) unsentNotifier.textReturned(dialog);
    // The user has closed the dialog in the meantime. It is listed again, so that they find the returned text.
    const isClosed = typed.some(({ session }) => session !== ovConst.SessionID) && !isListedDialog(root, dialog);
    if (isClosed) root.$broadcast("AddPrivate", [readDialogId(dialog)?.id ?? 0]);
    save();
    void storage.flush();
  }

  /**
   * Resends a message that got lost with an earlier session. One that the server has refused in this session is left to
   * the user.
   */
  function resendOrOffer(message: PendingMessage): void {
    const { dialog, session, forwarded } = message;
    if (session !== ovConst.SessionID) {
      resendMessage(message);
      return;
    }
    if (forwarded) onForwardRefused(message, forwarded);
    else offerResend(message);
    unsentNotifier.messageRefused(dialog);
  }

  /**
   * If no dialog got the message, its comment returns to the draft. Otherwise the user is offered to resend it to those
   * that lack it.
   */
  function onForwardRefused(message: PendingMessage, forwarded: ForwardRequest): void {
    const undelivered = pending.list.filter((other) => other.forwarded === forwarded);
    if (undelivered.length < forwarded.targets) {
      offerResend(message);
      return;
    }
    pending.remove(...undelivered);
    if (message.text) drafts.prependText(forwarded.from, message.text);
  }

  function offerResend(message: PendingMessage): void {
    const { dialog, body } = message;
    const delivered = new AbortController();
    message.isRefused = true;
    resendOffers.set(message, delivered);
    const discard = () => {
      pending.remove(message);
      save();
    };
    const resend = () => {
      if (!pending.list.includes(message)) return;
      if (message.session === ovConst.SessionID) {
        resendMessage(message);
        return;
      }
      // It may have been delivered in its earlier session, so the history is checked before it is sent again.
      pending.remove(message);
      pending.add({ ...message, isRefused: false });
      save();
      void reconcile(dialog);
    };
    root.$broadcast("messageRefused", [{ dialog, body, resend, discard, delivered: delivered.signal }]);
  }

  function reconcileAll(): void {
    for (const dialog of new Set(pending.list.map((message) => message.dialog))) void reconcile(dialog);
  }

  function reconcileInFlight(): void {
    for (const message of pending.inFlight()) uncertain.add(message);
    reconcileAll();
  }

  /**
   * Notifies the user of texts that they tried to send without a connection, once they have moved on to another dialog.
   */
  function notifyUnsentOffline(): void {
    const dialogs = [...unsentOffline].filter((dialog) => !isDialogShown(root, dialog));
    for (const dialog of dialogs) {
      unsentOffline.delete(dialog);
      if (drafts.text(dialog) || drafts.edits(dialog).length) unsentNotifier.textReturned(dialog);
    }
    if (dialogs.length) save();
  }

  root.$on("OnPrivateMessage", (_event, [message]) => onIncomingMessage(message));
  root.$on("OnConfMessage", (_event, [message]) => onIncomingMessage(message));
  root.$on("restoreMessage", async () => {
    syncedSession = ovConst.SessionID;
    await loading;
    notifyUnsentOffline();
    pending.dropReturnedBefore(serverNow() - lateDeliveryMs);
    for (const message of pending.inFlight()) if (!message.session) resendMessage(message);
    // These were refused before the page was loaded anew.
    for (const message of pending.list) if (message.isRefused && !resendOffers.has(message)) offerResend(message);
    reconcileAll();
  });
  root.$on("fillChatFrame", () => ovConst.LoggedIn && notifyUnsentOffline());
  root.$on("serverRefused", reconcileInFlight);
  // The history of a conference can be checked again once the user has rejoined it.
  root.$on("addNewConfData", (_event, [{ UID }]) => void reconcile(`UID-${UID}`));
  root.sendMessage = async (dialog, body, origin) => {
    if (!readDialogId(dialog)) return;
    if (origin) origins = [...origins, origin].slice(-maxOrigins);
    send({ dialog, body });
    // Code is written in a window of its own, beside the reply or edit in the input.
    if (body.MsgType !== CMD.msgType.SOURCE_CODE) root.$broadcast("messageSent", [dialog]);
    await loading;
    await storage.flush();
  };

  return {
    drafts,
    sendText(dialog, text, relation) {
      if (!ovConst.LoggedIn) {
        unsentOffline.add(dialog);
        return false;
      }
      unsentOffline.delete(dialog);
      // The returned texts are part of this one, or the user has deleted them.
      pending.remove(
        ...pending.list.filter((other) => other.isBack && other.dialog === dialog && other.edit === relation.edit),
      );
      if (!relation.edit) drafts.setText(dialog, "");
      const repliedTo = relation.reply ? findLoadedMessage(root, dialog, relation.reply) : undefined;
      const body = relation.edit
        ? createTextBody(text)
        : repliedTo
          ? createReplyBody(repliedTo, text)
          : createBody(text);
      send({ dialog, body, text, ...relation });
      return true;
    },
    forward(from, index, dialogs, comment, onForwarded) {
      const message = findLoadedMessage(root, from, index);
      const original = message ? originalIndex(message) : index;
      const forwarded = { from, index, original, targets: dialogs.length };
      const body = { Msg: toCrlf(comment), MsgType: CMD.msgType.FORWARD };
      forwardCallbacks.set(forwarded, onForwarded);
      const messages = dialogs.map((dialog) => addPending({ dialog, body, forwarded, text: comment || undefined }));
      void storage.flush();
      if (ovConst.LoggedIn) sendForwardRequest(root, forwarded, messages);
    },
    isSending: (dialog) => pending.inFlight(dialog).some(({ text }) => text !== undefined),
    async recentOrigins() {
      await loading;
      return origins;
    },
    markSeen(dialog) {
      if (unsentNotifier.markSeen(dialog)) save();
    },
    returnToDraft(dialog) {
      const isWritten = (message: PendingMessage) =>
        isTyped(message) || message.body.MsgType === CMD.msgType.SOURCE_CODE;
      const written = pending.inFlight(dialog).filter(isWritten);
      if (!written.length) return;
      const texts: string[] = [];
      for (const message of written) {
        const { edit, text = contentOf(message.body) } = message;
        message.isBack = true;
        // Stays an edit, because the message still exists if the user rejoins the conference.
        if (edit) drafts.addEdit(dialog, { index: edit, text });
        else texts.push(text);
      }
      if (texts.length) drafts.prependText(dialog, joinLines(...texts));
      save();
    },
  };
}
