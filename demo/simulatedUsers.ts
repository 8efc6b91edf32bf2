import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { type Dialog, dialogOf, isPrivate, type Message, markPrivate, membersOf, post } from "./dialogs.ts";
import type { Hub } from "./hub.ts";
import { react } from "./messages.ts";
import { applause, busy, type Language, onPicture, otherwise, replies } from "./organisation/replies.ts";
import { type Person, personOf } from "./people.ts";

const { msgType, userStates } = CMD;

/** Types of messages that get no answer: changes of messages, conference events and call records. */
const UNANSWERED = new Set<number>([
  msgType.CONF_INVITED,
  msgType.CONF_TURN_OUT,
  msgType.TEXT_MODIFY,
  msgType.ADM_DELETE_MESSAGE,
  msgType.REACTION,
  msgType.MEDIA_CALL,
  msgType.PRIVATE_REDIRECT,
]);
/** Types that are answered like a picture, unless they have a caption. */
const PICTURES = new Set<number>([
  msgType.IMAGE_NEW,
  msgType.FILE_NEW,
  msgType.EXCEL_NEW,
  msgType.AUDIO,
  msgType.VIDEO,
]);

const RUSSIAN =
  /[ыэъё]|(?<!\p{L})(где|что|это|или|нет|если|когда|привет|спасибо|пожалуйста|сегодня|меня|пока)(?!\p{L})/iu;

/**
 * Returns the language of a text. If nothing in it is specific to Ukrainian or Russian, it is that of the text before.
 */
function languageOf(text: string, before: Language = "uk"): Language {
  if (/[іїєґ]/i.test(text)) return "uk";
  if (RUSSIAN.test(text)) return "ru";
  return /[а-я]/i.test(text) ? (before === "en" ? "uk" : before) : "en";
}

/** Returns the text or caption of a message of any type. */
function wordsOf({ type, text }: Message): string {
  if (type === msgType.TEXT) return text;
  try {
    const { Reply, Desc } = JSON.parse(text) as { Reply?: { Msg?: string }; Desc?: string };
    return Reply?.Msg ?? Desc ?? "";
  } catch {
    return text;
  }
}

const anyOf = <Item>(list: readonly Item[]): Item | undefined => list[Math.floor(Math.random() * list.length)];

/**
 * Simulates the people who have no connected client. They receive and read messages, and answer after a delay:
 * `talkative` always, the others once per dialog with an excuse. In a conference, one of them reacts to a message.
 * `pace` multiplies all delays. Returns a function that stops the simulation.
 */
export function simulateColleagues(hub: Hub, talkative: number, pace = 1): () => void {
  const pendingAnswers = new Map<number, AbortController>();
  const lastAnswers = new Map<number, string>();
  const languages = new Map<number, Language>();
  const excused = new Set<number>();

  function choose(message: Message, asker: Person): string {
    const words = wordsOf(message);
    const language = languageOf(words, languages.get(asker.uin));
    languages.set(asker.uin, language);
    const fitting = replies.find(({ on }) => on.test(words));
    const row = PICTURES.has(message.type) && !words ? onPicture : (fitting ?? otherwise);
    const fresh = row[language].filter((text) => text !== lastAnswers.get(asker.uin));
    const text = anyOf(fresh) ?? row[language][0] ?? "";
    lastAnswers.set(asker.uin, text);
    return text;
  }

  type Delay = (time: number) => Promise<void>;

  async function respond(dialog: Dialog, message: Message, me: Person, delay: Delay): Promise<void> {
    const latest = () => dialogOf(hub.store, dialog.id) ?? dialog;
    await delay(250);
    markPrivate(hub, latest(), me.uin, "got", message.idx);
    const asker = personOf(hub.store, message.author);
    if (!asker || me.presence !== userStates.online) return;
    await delay(900);
    markPrivate(hub, latest(), me.uin, "read", message.idx);
    if (UNANSWERED.has(message.type) || (me.uin !== talkative && excused.has(dialog.id))) return;
    if (me.uin !== talkative) excused.add(dialog.id);
    const excuses = busy[languageOf(wordsOf(message))];
    const text = me.uin === talkative ? choose(message, asker) : (excuses[me.uin % excuses.length] ?? "");
    hub.tell([asker.uin], CMD.sc_typing_notify, { UIN: me.uin });
    await delay(900 + Math.min(text.length * 25, 2500));
    const { WorkPhone = "" } = JSON.parse(me.profile) as Record<string, string>;
    const answer = text.replaceAll("{name}", asker.name.split(" ")[0] ?? "").replaceAll("{phone}", WorkPhone);
    post(hub, latest(), me.uin, msgType.TEXT, answer);
  }

  async function reactTo(dialog: Dialog, { idx }: Message, me: Person, delay: Delay): Promise<void> {
    await delay(3000);
    react(hub, dialog, me.uin, idx, anyOf(applause) ?? "");
  }

  /** Returns the simulated people who receive a message. In a private dialog, this includes those who are busy. */
  function audience(dialog: Dialog): Person[] {
    const receives = (presence: number) =>
      isPrivate(dialog) ? presence !== userStates.offline : presence === userStates.online;
    const people = membersOf(hub.store, dialog.id).flatMap((uin) => personOf(hub.store, uin) ?? []);
    return people.filter(({ uin, presence }) => !hub.isOnline(uin) && receives(presence));
  }

  function onMessage(dialog: Dialog, message: Message): void {
    if (!hub.isOnline(message.author) || (!isPrivate(dialog) && UNANSWERED.has(message.type))) return;
    const me = anyOf(audience(dialog));
    if (!me) return;
    const controller = new AbortController();
    const delay = async (time: number) => {
      await new Promise((resolve) => setTimeout(resolve, time * pace).unref());
      controller.signal.throwIfAborted();
    };
    // If the user writes another message, only that one is answered.
    if (!UNANSWERED.has(message.type)) {
      pendingAnswers.get(dialog.id)?.abort();
      pendingAnswers.set(dialog.id, controller);
    }
    const reaction = isPrivate(dialog) ? respond : reactTo;
    reaction(dialog, message, me, delay).catch((error: unknown) => {
      if (!controller.signal.aborted) hub.log(`a colleague could not answer: ${error}`);
    });
  }

  hub.listeners.add(onMessage);
  return () => {
    hub.listeners.delete(onMessage);
    for (const controller of pendingAnswers.values()) controller.abort();
  };
}
