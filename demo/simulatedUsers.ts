import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { type Dialog, dialogOf, isPrivate, type Message, markPrivate, membersOf, post } from "./dialogs.ts";
import type { Hub } from "./hub.ts";
import { react } from "./messages.ts";
import { applause, busy, type Language, onPicture, otherwise, replies } from "./organisation/replies.ts";
import { type Person, personOf } from "./people.ts";

const { msgType, userStates } = CMD;

/** Records that nobody answers: changes of other messages, news of a conference, and the outcomes of calls. */
const SILENT = new Set<number>([
  msgType.CONF_INVITED,
  msgType.CONF_TURN_OUT,
  msgType.TEXT_MODIFY,
  msgType.ADM_DELETE_MESSAGE,
  msgType.REACTION,
  msgType.MEDIA_CALL,
  msgType.PRIVATE_REDIRECT,
]);
/** Answered as pictures are, unless they came with words. */
const PICTURES = new Set<number>([
  msgType.IMAGE_NEW,
  msgType.FILE_NEW,
  msgType.EXCEL_NEW,
  msgType.AUDIO,
  msgType.VIDEO,
]);

const RUSSIAN =
  /[ыэъё]|(?<!\p{L})(где|что|это|или|нет|если|когда|привет|спасибо|пожалуйста|сегодня|меня|пока)(?!\p{L})/iu;

/** Ukrainian and Russian have letters and words that the other lacks; a text without them goes on as before. */
function languageOf(text: string, before: Language = "uk"): Language {
  if (/[іїєґ]/i.test(text)) return "uk";
  if (RUSSIAN.test(text)) return "ru";
  return /[а-я]/i.test(text) ? (before === "en" ? "uk" : before) : "en";
}

/** What the message says in words, whatever its type. */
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
 * Plays the people who have no client of their own: what is written to them is received, read, and after a moment of
 * typing answered, at length by the one who has time. In a conference one of them takes notice. Gives the function that
 * ends it. `pace` stretches all pauses.
 */
export function simulateColleagues(hub: Hub, talkative: number, pace = 1): () => void {
  const thinking = new Map<number, AbortController>();
  const said = new Map<number, string>();
  const languages = new Map<number, Language>();
  const excused = new Set<number>();

  function choose(message: Message, asker: Person): string {
    const words = wordsOf(message);
    const language = languageOf(words, languages.get(asker.uin));
    languages.set(asker.uin, language);
    const fitting = replies.find(({ on }) => on.test(words));
    const row = PICTURES.has(message.type) && !words ? onPicture : (fitting ?? otherwise);
    const fresh = row[language].filter((text) => text !== said.get(asker.uin));
    const text = anyOf(fresh) ?? row[language][0] ?? "";
    said.set(asker.uin, text);
    return text;
  }

  type Pause = (time: number) => Promise<void>;

  async function respond(dialog: Dialog, message: Message, me: Person, pause: Pause): Promise<void> {
    const latest = () => dialogOf(hub.store, dialog.id) ?? dialog;
    await pause(250);
    markPrivate(hub, latest(), me.uin, "got", message.idx);
    const asker = personOf(hub.store, message.author);
    if (!asker || me.presence !== userStates.online) return;
    await pause(900);
    markPrivate(hub, latest(), me.uin, "read", message.idx);
    if (SILENT.has(message.type) || (me.uin !== talkative && excused.has(dialog.id))) return;
    if (me.uin !== talkative) excused.add(dialog.id);
    const excuses = busy[languageOf(wordsOf(message))];
    const text = me.uin === talkative ? choose(message, asker) : (excuses[me.uin % excuses.length] ?? "");
    hub.tell([asker.uin], CMD.sc_typing_notify, { UIN: me.uin });
    await pause(900 + Math.min(text.length * 25, 2500));
    const { WorkPhone = "" } = JSON.parse(me.profile) as Record<string, string>;
    const answer = text.replaceAll("{name}", asker.name.split(" ")[0] ?? "").replaceAll("{phone}", WorkPhone);
    post(hub, latest(), me.uin, msgType.TEXT, answer);
  }

  async function takeNotice(dialog: Dialog, { idx }: Message, me: Person, pause: Pause): Promise<void> {
    await pause(3000);
    react(hub, dialog, me.uin, idx, anyOf(applause) ?? "");
  }

  /** The played people who hear of a message. The clients of those who are busy receive it too. */
  function audience(dialog: Dialog): Person[] {
    const hears = (presence: number) =>
      isPrivate(dialog) ? presence !== userStates.offline : presence === userStates.online;
    const people = membersOf(hub.store, dialog.id).flatMap((uin) => personOf(hub.store, uin) ?? []);
    return people.filter(({ uin, presence }) => !hub.isOnline(uin) && hears(presence));
  }

  function listen(dialog: Dialog, message: Message): void {
    if (!hub.isOnline(message.author) || (!isPrivate(dialog) && SILENT.has(message.type))) return;
    const me = anyOf(audience(dialog));
    if (!me) return;
    const thought = new AbortController();
    const pause = async (time: number) => {
      await new Promise((resolve) => setTimeout(resolve, time * pace).unref());
      thought.signal.throwIfAborted();
    };
    // Somebody who writes on is heard out first.
    if (!SILENT.has(message.type)) {
      thinking.get(dialog.id)?.abort();
      thinking.set(dialog.id, thought);
    }
    const reaction = isPrivate(dialog) ? respond : takeNotice;
    reaction(dialog, message, me, pause).catch((error: unknown) => {
      if (!thought.signal.aborted) hub.log(`a colleague could not answer: ${error}`);
    });
  }

  hub.listeners.add(listen);
  return () => {
    hub.listeners.delete(listen);
    for (const thought of thinking.values()) thought.abort();
  };
}
