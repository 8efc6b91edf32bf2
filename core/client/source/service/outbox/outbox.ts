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
import { isInView } from "../looking.ts";
import { ovConst } from "../ovConst.ts";
import { type Body, bodyOf, contentOf, originalIndex, plainBody, replyTo, withReturns } from "./bodies.ts";
import { Drafts, joined } from "./drafts.ts";
import { lateTexts } from "./lateTexts.ts";
import { type Forwarded, isGivenUp, type Manner, type SentMessage, SentMessages } from "./sentMessages.ts";
import { heldMessage, isHeld, newestOf, ownMessages, transmit, transmitForwarded } from "./serverCopy.ts";
import { Stored } from "./stored.ts";
import { unsentNews } from "./unsentNews.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /**
     * Sends a message of any type to a dialog ("UIN-12", "UID-3"), which need not be open. Without a connection it waits
     * for the next one. Resolves when the disk has it: whoever keeps it until then finds its `origin` after a new start
     * among those of `sentLast`.
     */
    sendMessage(dialog: string, body: Body, origin?: string): Promise<void>;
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
  body: Body;
  again(): void;
  drop(): void;
  /** It has arrived after all. */
  arrived: AbortSignal;
}

export interface Outbox {
  readonly drafts: Drafts;
  /** Sends what was written in a dialog, and takes it out of the input. Without a connection it stays there: false. */
  sendText(dialog: string, text: string, manner: Manner): boolean;
  /** Has the server forward a message to dialogs, with a comment or without. `arrived`: all of them have it. */
  forward(from: string, index: number, dialogs: readonly string[], comment: string, arrived: () => void): void;
  /** The newest words of the user are not in the dialog yet. */
  isSending(dialog: string): boolean;
  /** The origins of the newest messages that had one. */
  sentLast(): Promise<readonly string[]>;
  /** The user sees what stands in the input of the dialog. */
  see(dialog: string): void;
  /** The dialog is gone, and nobody can say what has arrived there: the texts on their way are a draft again. */
  giveUp(dialog: string): void;
}

type Unsent = Pick<SentMessage, "dialog" | "body" | "text" | "reply" | "edit" | "forwarded">;

/** What outlives the page. */
interface Kept {
  sent: readonly SentMessage[];
  /** Dialogs to which something came back that the user has not seen yet. */
  unseen: readonly string[];
  origins?: readonly string[];
}

const storedName = "outbox-";
/** Nobody needs longer to let go of what he has sent. */
const mostOrigins = 50;
/** A server that works has sent a message back by then. */
const patience = 20_000;
/** Nothing that came back arrives later than this. */
const longestDelay = 3_600_000;

/** Whether there is an input that it could return to. */
const isTyped = (message: SentMessage): message is SentMessage & { text: string } =>
  message.text !== undefined && !message.forwarded;

/** In the server's time. */
const now = () => Date.now() - ovConst.serverClock.offsetMs;

export function outbox(root: RootScope): Outbox {
  const stored = new Stored(root);
  root.stored = stored;
  const drafts = new Drafts(root, stored);
  const sent = new SentMessages();
  const late = lateTexts(sent);
  const news = unsentNews(root);
  /** The newest message of the user's own in each dialog. */
  const newestOwn = new Map<string, number>();
  /** Sent in this session, and doubtful nevertheless: the server has refused something since, or is late. */
  const doubted = new WeakSet<SentMessage>();
  /** Who waits for a message to be forwarded to all its dialogs. */
  const forwarding = new WeakMap<Forwarded, () => void>();
  const offered = new WeakMap<SentMessage, AbortController>();
  /** Dialogs whose input keeps what could not be sent without a connection. */
  const held = new Set<string>();
  /** The session in which the server is being asked about a dialog. */
  const checking = new Map<string, string>();
  /** The session whose dialogs are up to date. Before that the page still believes in conferences that are gone. */
  let current = "";
  let owner = "";
  let loading: Promise<void> | undefined;
  let isLoaded = false;
  let origins: readonly string[] = [];

  // A login has begun. Nobody meets the words of another user.
  root.$on("setPrivatDialogsIdx", () => {
    const user = userKey();
    if (user === owner) return;
    owner = user;
    isLoaded = false;
    for (const part of [stored, drafts, sent, news]) part.forget();
    held.clear();
    late.changed();
    newestOwn.clear();
    origins = [];
    loading = load(user);
  });

  async function load(user: string): Promise<void> {
    const kept = (await stored.read(storedName)) as Kept | null;
    if (user !== owner) return;
    sent.list = [...(kept?.sent ?? []), ...sent.list];
    origins = [...(kept?.origins ?? []), ...origins];
    for (const dialog of kept?.unseen ?? []) news.add(dialog);
    isLoaded = true;
    keep();
  }

  /** What is stored must be known first, or it would be overwritten. */
  function keep(): void {
    late.changed();
    const kept: Kept = { sent: sent.list, unseen: [...news.dialogs], origins };
    const isEmpty = Object.values(kept).every(({ length }) => !length);
    if (isLoaded) stored.change(storedName, isEmpty ? "" : kept);
  }

  function send(unsent: Unsent): void {
    const message = take(unsent);
    // The host takes both in this order, so the disk has it before the server: whatever ends the program now, the next
    // start knows of it.
    void stored.write();
    if (!message.session) return;
    if (isTyped(message) || message.session !== current || isWithin(message.dialog)) {
      transmit(root, message);
    } else {
      // Each file of many would bring an error of the server's.
      doubted.add(message);
      void check(message.dialog);
    }
  }

  /** Whoever is not in a conference can neither send there nor learn what has arrived. */
  const isWithin = (dialog: string) => readDialogId(dialog)?.type === "UIN" || isHeld(root, dialog);

  function take(unsent: Unsent): SentMessage {
    const { dialog } = unsent;
    const message: SentMessage = {
      ...unsent,
      session: ovConst.LoggedIn ? ovConst.SessionID : "",
      time: now(),
      after: Math.max(newestOf(root, dialog), newestOwn.get(dialog) ?? 0),
    };
    sent.add(message);
    keep();
    if (message.text !== undefined || message.forwarded) late.watch(message);
    setTimeout(() => {
      const waiting = sent.onTheWay(dialog);
      if (!waiting.includes(message)) return;
      // What was written after it comes back with it, and not above it.
      for (const other of waiting) doubted.add(other);
      void check(dialog);
    }, patience);
    return message;
  }

  function sendAgain(message: SentMessage): void {
    const { dialog, body, text, forwarded } = message;
    sent.remove(message);
    send({ dialog, body, text, forwarded });
  }

  /** A message of the user's own has arrived, which he has sent here or with another client. */
  function arrived(message: ChatMessageRecord): void {
    if (!ovService.IM(authorOf(message))) return;
    const dialog = dialogOf(message);
    newestOwn.set(dialog, message.Idx);
    const confirmed = sent.confirm(dialog, message, ovConst.SessionID);
    if (confirmed) {
      settle(confirmed);
      keep();
    } else if (message.MsgType === CMD.msgType.FORWARD) {
      // Of those that were forwarded here twice, only the history tells which one this is.
      doubt();
    }
  }

  /** The server has it, so it is nowhere else. */
  function settle(message: SentMessage): void {
    offered.get(message)?.abort();
    const { dialog, isBack, edit, text = contentOf(message.body), forwarded } = message;
    if (forwarded && !sent.list.some((other) => other.forwarded === forwarded)) forwarding.get(forwarded)?.();
    // It came later than anybody could wait for.
    if (isBack && edit) drafts.takeChange(dialog, { index: edit, text });
    else if (isBack) drafts.takeOut(dialog, text);
  }

  /** Those of a dialog of which only the server can say whether they have arrived. */
  function doubtful(dialog: string, session: string): SentMessage[] {
    return sent.list.filter((message) => {
      const isOfEarlier = message.session !== "" && message.session !== session;
      return message.dialog === dialog && (isOfEarlier || (doubted.has(message) && !isGivenUp(message)));
    });
  }

  /** Asks the server which messages of the dialog have arrived. As long as it doesn't say, nothing is decided. */
  async function check(dialog: string): Promise<void> {
    const session = ovConst.SessionID;
    const asked = doubtful(dialog, session);
    if (!asked.length || !session || session !== current || checking.get(dialog) === session) return;
    if (!isWithin(dialog)) {
      // What was typed is handed back when the conference goes.
      const others = asked.filter((message) => !isTyped(message) && !isGivenUp(message));
      for (const message of others) message.session = session;
      if (others.length) giveBack(dialog, others, []);
      return;
    }
    checking.set(dialog, session);
    // With the refusal the server may have ended the dialog: there is nobody to ask about.
    const isRefused =
      !isHeld(root, dialog) && asked.every((message) => message.session === session || isGivenUp(message));
    const history = isRefused ? [] : await ownMessages(root, dialog, asked);
    await drafts.loaded(dialog);
    if (ovConst.SessionID !== session) return;
    checking.delete(dialog);
    if (history) {
      const before = sent.list;
      const lost = sent.compare(dialog, asked, history);
      for (const message of before) if (!sent.list.includes(message)) settle(message);
      giveBack(dialog, lost, history);
      for (const message of asked) message.session = session;
    }
    // What the server did not say, or has refused meanwhile.
    if (doubtful(dialog, session).length) void check(dialog);
  }

  function giveBack(dialog: string, lost: readonly SentMessage[], history: readonly ChatMessageRecord[]): void {
    for (const message of lost) if (!isTyped(message)) retry(message);
    const typed = lost.filter(isTyped);
    const texts: typeof typed = [];
    for (const message of typed) {
      const { edit, text } = message;
      message.isBack = true;
      const isThere = history.some(({ Idx, Mod }) => Idx === edit && Mod !== CMD.msgMods.DELETED);
      // The change of a message that is gone is a text like any other.
      if (edit && isThere) drafts.putChange(dialog, { index: edit, text });
      else texts.push(message);
    }
    if (texts.length) {
      const manner = texts.length === 1 ? { reply: texts[0]?.reply } : {};
      drafts.putBefore(dialog, joined(...texts.map(({ text }) => text)), manner);
    }
    if (typed.length) news.cameBack(dialog);
    // Whoever closed the dialog meanwhile needs it again.
    const isClosed = typed.some(({ session }) => session !== ovConst.SessionID) && !isHeld(root, dialog);
    if (isClosed) root.$broadcast("AddPrivate", [readDialogId(dialog)?.id ?? 0]);
    keep();
    void stored.write();
  }

  /** What nobody typed is sent once more. What the server refuses is for its user to decide. */
  function retry(message: SentMessage): void {
    const { dialog, session, forwarded } = message;
    if (session !== ovConst.SessionID) {
      sendAgain(message);
      return;
    }
    if (forwarded) giveUpForwarding(message, forwarded);
    else offer(message);
    news.refused(dialog);
  }

  /** The comment returns if nobody has it. Otherwise whoever lacks it can be sent it with the message. */
  function giveUpForwarding(message: SentMessage, forwarded: Forwarded): void {
    const lacking = sent.list.filter((other) => other.forwarded === forwarded);
    if (lacking.length < forwarded.targets) {
      offer(message);
      return;
    }
    sent.remove(...lacking);
    if (message.text) drafts.putBefore(forwarded.from, message.text);
  }

  function offer(message: SentMessage): void {
    const { dialog, body } = message;
    const end = new AbortController();
    message.isRefused = true;
    offered.set(message, end);
    const drop = () => {
      sent.remove(message);
      keep();
    };
    const again = () => {
      if (!sent.list.includes(message)) return;
      if (message.session === ovConst.SessionID) {
        sendAgain(message);
        return;
      }
      // It may have arrived on its old line: the server is asked first.
      sent.remove(message);
      sent.add({ ...message, isRefused: false });
      keep();
      void check(dialog);
    };
    root.$broadcast("messageRefused", [{ dialog, body, again, drop, arrived: end.signal }]);
  }

  function checkAll(): void {
    for (const dialog of new Set(sent.list.map((message) => message.dialog))) void check(dialog);
  }

  function doubt(): void {
    for (const message of sent.onTheWay()) doubted.add(message);
    checkAll();
  }

  /** Whoever goes on to another dialog takes it for sent. */
  function tellHeld(): void {
    const left = [...held].filter((dialog) => !isInView(root, dialog));
    for (const dialog of left) {
      held.delete(dialog);
      if (drafts.text(dialog) || drafts.changes(dialog).length) news.cameBack(dialog);
    }
    if (left.length) keep();
  }

  root.$on("OnPrivateMessage", (_event, [message]) => arrived(message));
  root.$on("OnConfMessage", (_event, [message]) => arrived(message));
  root.$on("restoreMessage", async () => {
    current = ovConst.SessionID;
    await loading;
    tellHeld();
    sent.forgetOld(now() - longestDelay);
    for (const message of sent.onTheWay()) if (!message.session) sendAgain(message);
    // An earlier page has left them.
    for (const message of sent.list) if (message.isRefused && !offered.has(message)) offer(message);
    checkAll();
  });
  root.$on("fillChatFrame", () => ovConst.LoggedIn && tellHeld());
  root.$on("serverRefused", doubt);
  // Whoever is back in a conference can learn what has arrived there.
  root.$on("addNewConfData", (_event, [{ UID }]) => void check(`UID-${UID}`));
  root.sendMessage = async (dialog, body, origin) => {
    if (!readDialogId(dialog)) return;
    if (origin) origins = [...origins, origin].slice(-mostOrigins);
    send({ dialog, body });
    root.$broadcast("messageSent", [dialog]);
    await loading;
    await stored.write();
  };

  return {
    drafts,
    sendText(dialog, text, manner) {
      if (!ovConst.LoggedIn) {
        held.add(dialog);
        return false;
      }
      held.delete(dialog);
      // What came back goes on its way again with this text, or was taken out of it.
      sent.remove(
        ...sent.list.filter((other) => other.isBack && other.dialog === dialog && other.edit === manner.edit),
      );
      if (!manner.edit) drafts.keep(dialog, "");
      const answered = manner.reply ? heldMessage(root, dialog, manner.reply) : undefined;
      const body = manner.edit ? plainBody(text) : answered ? replyTo(answered, text) : bodyOf(text);
      send({ dialog, body, text, ...manner });
      return true;
    },
    forward(from, index, dialogs, comment, arrived) {
      const message = heldMessage(root, from, index);
      const original = message ? originalIndex(message) : index;
      const forwarded = { from, index, original, targets: dialogs.length };
      const body = { Msg: withReturns(comment), MsgType: CMD.msgType.FORWARD };
      forwarding.set(forwarded, arrived);
      const messages = dialogs.map((dialog) => take({ dialog, body, forwarded, text: comment || undefined }));
      void stored.write();
      if (ovConst.LoggedIn) transmitForwarded(root, forwarded, messages);
    },
    isSending: (dialog) => sent.onTheWay(dialog).some(({ text }) => text !== undefined),
    async sentLast() {
      await loading;
      return origins;
    },
    see(dialog) {
      if (news.see(dialog)) keep();
    },
    giveUp(dialog) {
      const isWritten = (message: SentMessage) => isTyped(message) || message.body.MsgType === CMD.msgType.SOURCE_CODE;
      const written = sent.onTheWay(dialog).filter(isWritten);
      if (!written.length) return;
      const texts: string[] = [];
      for (const message of written) {
        const { edit, text = contentOf(message.body) } = message;
        message.isBack = true;
        // Whoever comes back finds his message still there.
        if (edit) drafts.putChange(dialog, { index: edit, text });
        else texts.push(text);
      }
      if (texts.length) drafts.putBefore(dialog, joined(...texts));
      keep();
    },
  };
}
