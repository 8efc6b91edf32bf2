/**
 * What the user has written is at every moment in one place: with the server, or in his hands. A message that he sends is
 * kept on the disk until the server has sent it back. What the server doesn't have returns into the input of its dialog.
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
     * Sends a message of any type to a dialog ("UIN-12", "UID-3"), which need not be open. Without a connection it waits
     * for the next one. Resolves when the disk has it: whoever keeps it until then finds its `origin` after a new start
     * among those of `sentLast`.
     */
    sendMessage(dialog: string, body: OutgoingBody, origin?: string): Promise<void>;
  }
  interface PageEvents {
    /** A login is through, the first one or after a lost connection: the dialogs are up to date. */
    restoreMessage(): void;
    /** A message was sent to the dialog that nobody wrote in its input: a file, a place. */
    messageSent(dialog: string): void;
    /** The server did not take a message that nobody wrote in an input. It stays on the disk until the user has decided. */
    messageRefused(message: RefusedMessage): void;
  }
}

export interface RefusedMessage {
  dialog: string;
  body: OutgoingBody;
  resend(): void;
  discard(): void;
  /** It has arrived after all. */
  delivered: AbortSignal;
}

export interface Outbox {
  readonly drafts: Drafts;
  /** Sends what was written in a dialog, and takes it out of the input. Without a connection it stays there: false. */
  sendText(dialog: string, text: string, manner: MessageRelation): boolean;
  /** Has the server forward a message to dialogs, with a comment or without. `arrived`: all of them have it. */
  forward(from: string, index: number, dialogs: readonly string[], comment: string, arrived: () => void): void;
  /** The newest words of the user are not in the dialog yet. */
  isSending(dialog: string): boolean;
  /** The origins of the newest messages that had one. */
  recentOrigins(): Promise<readonly string[]>;
  /** The user sees what stands in the input of the dialog. */
  markSeen(dialog: string): void;
  /** The dialog is gone, and nobody can say what has arrived there: the texts on their way are a draft again. */
  returnToDraft(dialog: string): void;
}

type NewMessage = Pick<PendingMessage, "dialog" | "body" | "text" | "reply" | "edit" | "forwarded">;

/** What outlives the page. */
interface StoredOutbox {
  sent: readonly PendingMessage[];
  /** Dialogs to which something came back that the user has not seen yet. */
  unseen: readonly string[];
  origins?: readonly string[];
}

const storageKey = "outbox-";
/** Nobody needs longer to let go of what he has sent. */
const maxOrigins = 50;
/** A server that works has sent a message back by then. */
const deliveryTimeoutMs = 20_000;
/** Nothing that came back arrives later than this. */
const lateDeliveryMs = 3_600_000;

/** Whether there is an input that it could return to. */
const isTyped = (message: PendingMessage): message is PendingMessage & { text: string } =>
  message.text !== undefined && !message.forwarded;

/** In the server's time. */
const serverNow = () => Date.now() - ovConst.serverClock.offsetMs;

export function createOutbox(root: RootScope): Outbox {
  const storage = new UserStorage(root);
  root.userStorage = storage;
  const drafts = new Drafts(root, storage);
  const pending = new PendingMessages();
  const pendingStrip = createPendingStrip(pending);
  const unsentNotifier = createUnsentNotifier(root);
  /** The newest message of the user's own in each dialog. */
  const latestOwnIndex = new Map<string, number>();
  /** Sent in this session, and doubtful nevertheless: the server has refused something since, or is late. */
  const uncertain = new WeakSet<PendingMessage>();
  /** Who waits for a message to be forwarded to all its dialogs. */
  const forwardCallbacks = new WeakMap<ForwardRequest, () => void>();
  const resendOffers = new WeakMap<PendingMessage, AbortController>();
  /** Dialogs whose input keeps what could not be sent without a connection. */
  const unsentOffline = new Set<string>();
  /** The session in which the server is being asked about a dialog. */
  const reconciling = new Map<string, string>();
  /** The session whose dialogs are up to date. Before that the page still believes in conferences that are gone. */
  let syncedSession = "";
  let loadedUser = "";
  let loading: Promise<void> | undefined;
  let isLoaded = false;
  let origins: readonly string[] = [];

  // A login has begun. Nobody meets the words of another user.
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
    const kept = (await storage.read(storageKey)) as StoredOutbox | null;
    if (user !== loadedUser) return;
    pending.list = [...(kept?.sent ?? []), ...pending.list];
    origins = [...(kept?.origins ?? []), ...origins];
    for (const dialog of kept?.unseen ?? []) unsentNotifier.restore(dialog);
    isLoaded = true;
    save();
  }

  /** What is stored must be known first, or it would be overwritten. */
  function save(): void {
    pendingStrip.refresh();
    const kept: StoredOutbox = { sent: pending.list, unseen: [...unsentNotifier.dialogs], origins };
    const isEmpty = Object.values(kept).every(({ length }) => !length);
    if (isLoaded) storage.set(storageKey, isEmpty ? "" : kept);
  }

  function send(unsent: NewMessage): void {
    const message = addPending(unsent);
    // The host takes both in this order, so the disk has it before the server: whatever ends the program now, the next
    // start knows of it.
    void storage.flush();
    if (!message.session) return;
    if (isTyped(message) || message.session !== syncedSession || canReach(message.dialog)) {
      sendToServer(root, message);
    } else {
      // Each file of many would bring an error of the server's.
      uncertain.add(message);
      void reconcile(message.dialog);
    }
  }

  /** Whoever is not in a conference can neither send there nor learn what has arrived. */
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
      const waiting = pending.inFlight(dialog);
      if (!waiting.includes(message)) return;
      // What was written after it comes back with it, and not above it.
      for (const other of waiting) uncertain.add(other);
      void reconcile(dialog);
    }, deliveryTimeoutMs);
    return message;
  }

  function resendMessage(message: PendingMessage): void {
    const { dialog, body, text, forwarded } = message;
    pending.remove(message);
    send({ dialog, body, text, forwarded });
  }

  /** A message of the user's own has arrived, which he has sent here or with another client. */
  function arrived(message: ChatMessageRecord): void {
    if (!ovService.IM(authorOf(message))) return;
    const dialog = dialogOf(message);
    latestOwnIndex.set(dialog, message.Idx);
    const confirmed = pending.acknowledge(dialog, message, ovConst.SessionID);
    if (confirmed) {
      onDelivered(confirmed);
      save();
    } else if (message.MsgType === CMD.msgType.FORWARD) {
      // Of those that were forwarded here twice, only the history tells which one this is.
      reconcileInFlight();
    }
  }

  /** The server has it, so it is nowhere else. */
  function onDelivered(message: PendingMessage): void {
    resendOffers.get(message)?.abort();
    const { dialog, isBack, edit, text = contentOf(message.body), forwarded } = message;
    if (forwarded && !pending.list.some((other) => other.forwarded === forwarded)) forwardCallbacks.get(forwarded)?.();
    // It came later than anybody could wait for.
    if (isBack && edit) drafts.removeEdit(dialog, { index: edit, text });
    else if (isBack) drafts.removeText(dialog, text);
  }

  /** Those of a dialog of which only the server can say whether they have arrived. */
  function unresolved(dialog: string, session: string): PendingMessage[] {
    return pending.list.filter((message) => {
      const isOfEarlier = message.session !== "" && message.session !== session;
      return message.dialog === dialog && (isOfEarlier || (uncertain.has(message) && !isGivenUp(message)));
    });
  }

  /** Asks the server which messages of the dialog have arrived. As long as it doesn't say, nothing is decided. */
  async function reconcile(dialog: string): Promise<void> {
    const session = ovConst.SessionID;
    const asked = unresolved(dialog, session);
    if (!asked.length || !session || session !== syncedSession || reconciling.get(dialog) === session) return;
    if (!canReach(dialog)) {
      // What was typed is handed back when the conference goes.
      const others = asked.filter((message) => !isTyped(message) && !isGivenUp(message));
      for (const message of others) message.session = session;
      if (others.length) returnLost(dialog, others, []);
      return;
    }
    reconciling.set(dialog, session);
    // With the refusal the server may have ended the dialog: there is nobody to ask about.
    const isRefused =
      !isListedDialog(root, dialog) && asked.every((message) => message.session === session || isGivenUp(message));
    const history = isRefused ? [] : await fetchOwnMessages(root, dialog, asked);
    await drafts.whenLoaded(dialog);
    if (ovConst.SessionID !== session) return;
    reconciling.delete(dialog);
    if (history) {
      const before = pending.list;
      const lost = pending.reconcile(dialog, asked, history);
      for (const message of before) if (!pending.list.includes(message)) onDelivered(message);
      returnLost(dialog, lost, history);
      for (const message of asked) message.session = session;
    }
    // What the server did not say, or has refused meanwhile.
    if (unresolved(dialog, session).length) void reconcile(dialog);
  }

  function returnLost(dialog: string, lost: readonly PendingMessage[], history: readonly ChatMessageRecord[]): void {
    for (const message of lost) if (!isTyped(message)) resendOrOffer(message);
    const typed = lost.filter(isTyped);
    const texts: typeof typed = [];
    for (const message of typed) {
      const { edit, text } = message;
      message.isBack = true;
      const isThere = history.some(({ Idx, Mod }) => Idx === edit && Mod !== CMD.msgMods.DELETED);
      // The change of a message that is gone is a text like any other.
      if (edit && isThere) drafts.addEdit(dialog, { index: edit, text });
      else texts.push(message);
    }
    if (texts.length) {
      const manner = texts.length === 1 ? { reply: texts[0]?.reply } : {};
      drafts.prependText(dialog, joinLines(...texts.map(({ text }) => text)), manner);
    }
    if (typed.length) unsentNotifier.textReturned(dialog);
    // Whoever closed the dialog meanwhile needs it again.
    const isClosed = typed.some(({ session }) => session !== ovConst.SessionID) && !isListedDialog(root, dialog);
    if (isClosed) root.$broadcast("AddPrivate", [readDialogId(dialog)?.id ?? 0]);
    save();
    void storage.flush();
  }

  /** What nobody typed is sent once more. What the server refuses is for its user to decide. */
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

  /** The comment returns if nobody has it. Otherwise whoever lacks it can be sent it with the message. */
  function onForwardRefused(message: PendingMessage, forwarded: ForwardRequest): void {
    const lacking = pending.list.filter((other) => other.forwarded === forwarded);
    if (lacking.length < forwarded.targets) {
      offerResend(message);
      return;
    }
    pending.remove(...lacking);
    if (message.text) drafts.prependText(forwarded.from, message.text);
  }

  function offerResend(message: PendingMessage): void {
    const { dialog, body } = message;
    const end = new AbortController();
    message.isRefused = true;
    resendOffers.set(message, end);
    const drop = () => {
      pending.remove(message);
      save();
    };
    const again = () => {
      if (!pending.list.includes(message)) return;
      if (message.session === ovConst.SessionID) {
        resendMessage(message);
        return;
      }
      // It may have arrived on its old line: the server is asked first.
      pending.remove(message);
      pending.add({ ...message, isRefused: false });
      save();
      void reconcile(dialog);
    };
    root.$broadcast("messageRefused", [{ dialog, body, resend: again, discard: drop, delivered: end.signal }]);
  }

  function reconcileAll(): void {
    for (const dialog of new Set(pending.list.map((message) => message.dialog))) void reconcile(dialog);
  }

  function reconcileInFlight(): void {
    for (const message of pending.inFlight()) uncertain.add(message);
    reconcileAll();
  }

  /** Whoever goes on to another dialog takes it for sent. */
  function notifyUnsentOffline(): void {
    const left = [...unsentOffline].filter((dialog) => !isDialogShown(root, dialog));
    for (const dialog of left) {
      unsentOffline.delete(dialog);
      if (drafts.text(dialog) || drafts.edits(dialog).length) unsentNotifier.textReturned(dialog);
    }
    if (left.length) save();
  }

  root.$on("OnPrivateMessage", (_event, [message]) => arrived(message));
  root.$on("OnConfMessage", (_event, [message]) => arrived(message));
  root.$on("restoreMessage", async () => {
    syncedSession = ovConst.SessionID;
    await loading;
    notifyUnsentOffline();
    pending.dropReturnedBefore(serverNow() - lateDeliveryMs);
    for (const message of pending.inFlight()) if (!message.session) resendMessage(message);
    // An earlier page has left them.
    for (const message of pending.list) if (message.isRefused && !resendOffers.has(message)) offerResend(message);
    reconcileAll();
  });
  root.$on("fillChatFrame", () => ovConst.LoggedIn && notifyUnsentOffline());
  root.$on("serverRefused", reconcileInFlight);
  // Whoever is back in a conference can learn what has arrived there.
  root.$on("addNewConfData", (_event, [{ UID }]) => void reconcile(`UID-${UID}`));
  root.sendMessage = async (dialog, body, origin) => {
    if (!readDialogId(dialog)) return;
    if (origin) origins = [...origins, origin].slice(-maxOrigins);
    send({ dialog, body });
    root.$broadcast("messageSent", [dialog]);
    await loading;
    await storage.flush();
  };

  return {
    drafts,
    sendText(dialog, text, manner) {
      if (!ovConst.LoggedIn) {
        unsentOffline.add(dialog);
        return false;
      }
      unsentOffline.delete(dialog);
      // What came back goes on its way again with this text, or was taken out of it.
      pending.remove(
        ...pending.list.filter((other) => other.isBack && other.dialog === dialog && other.edit === manner.edit),
      );
      if (!manner.edit) drafts.setText(dialog, "");
      const answered = manner.reply ? findLoadedMessage(root, dialog, manner.reply) : undefined;
      const body = manner.edit ? createTextBody(text) : answered ? createReplyBody(answered, text) : createBody(text);
      send({ dialog, body, text, ...manner });
      return true;
    },
    forward(from, index, dialogs, comment, arrived) {
      const message = findLoadedMessage(root, from, index);
      const original = message ? originalIndex(message) : index;
      const forwarded = { from, index, original, targets: dialogs.length };
      const body = { Msg: toCrlf(comment), MsgType: CMD.msgType.FORWARD };
      forwardCallbacks.set(forwarded, arrived);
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
        // Whoever comes back finds his message still there.
        if (edit) drafts.addEdit(dialog, { index: edit, text });
        else texts.push(text);
      }
      if (texts.length) drafts.prependText(dialog, joinLines(...texts));
      save();
    },
  };
}
