/** Answers of a simulated colleague. "{name}" stands for the user, "{phone}" for the colleague's number. */
export interface Reply {
  /** Used if the message matches. */
  on: RegExp;
  en: string[];
  uk: string[];
  ru: string[];
}

export type Language = "en" | "uk" | "ru";

/** The first match is used, so specific rows come before general ones. */
export const replies: Reply[] = [
  {
    on: /\b(help|what can|how do i|how does)\b|допомо|помог|як (тут|мені)|как (тут|мне)|що (ти |ви )?вмі|что (ты |вы )?уме/i,
    en: [
      "Try this: right-click a message to react, answer or edit it, or open a conference on the left. The contacts show who is around.",
    ],
    uk: [
      "Спробуйте так: права кнопка на повідомленні - реакція, відповідь, зміна. Або відкрийте конференцію ліворуч. А в контактах видно, хто на місці.",
    ],
    ru: [
      "Попробуйте так: правая кнопка на сообщении - реакция, ответ, правка. Или откройте конференцию слева. А в контактах видно, кто на месте.",
    ],
  },
  {
    on: /\b(who are you|what do you do|are you (a |an )?(bot|robot|real|human|person|ai))\b|хто (ти|ви)(?!\p{L})|кто (ты|вы)(?!\p{L})|(^|\s)(бот|робот)/iu,
    en: ["I'm Maya, I look after our customers. Between us: in this demo I am a small program with a few answers."],
    uk: ["Я Майя, дбаю про наших клієнтів. А між нами: у цій демонстрації я маленька програма з кількома відповідями."],
    ru: ["Я Майя, забочусь о наших клиентах. А между нами: здесь я маленькая программа с несколькими ответами."],
  },
  {
    on: /\b(fine|good|well|ok|not bad|same here),? (too|thanks|thank you)\b|\bi'?m (fine|good|well|ok)\b|(теж|тоже) (добре|хорошо|непогано|неплохо)|(добре|гаразд|хорошо|нормально), (дяку|спасиб)/i,
    en: ["Good to hear!"],
    uk: ["Рада чути!"],
    ru: ["Рада слышать!"],
  },
  {
    on: /\b(bye|see you|good night|later)\b|бувай|до побач|до зустр|пока(?!\p{L})|до свид|на добраніч/iu,
    en: ["See you!", "Bye, {name}, have a good one."],
    uk: ["До зустрічі!", "Бувайте!"],
    ru: ["До встречи!", "Всего доброго, {name}!"],
  },
  {
    on: /\b(thanks?|thank you|thx|great|perfect|cool)\b|дяку|спасиб|чудово|супер|отлично|клас/i,
    en: ["You're welcome!", "Any time, {name}.", "Glad it helps."],
    uk: ["Будь ласка!", "Завжди рада допомогти.", "Нема за що."],
    ru: ["Пожалуйста!", "Всегда рада помочь.", "Не за что, {name}."],
  },
  {
    on: /\b(lunch|coffee|tea|cake|eat)\b|обід|обед|кав[аиу]|кофе|чай|торт/i,
    en: ["Give me ten minutes and I'm in. Kitchen, second floor?", "I heard there is cake in the kitchen."],
    uk: ["Десять хвилин - і я з вами. На кухні?", "Кажуть, на кухні є торт."],
    ru: ["Десять минут - и я с вами. На кухне?", "Говорят, на кухне есть торт."],
  },
  {
    on: /\b(phone|call me|number)\b|телефон|номер|подзвон|позвон/i,
    en: ["My extension is {phone}. Ring if it is urgent."],
    uk: ["Мій внутрішній номер {phone}. Дзвоніть, якщо терміново."],
    ru: ["Мой внутренний номер {phone}. Звоните, если срочно."],
  },
  {
    on: /\b(meet|meeting|tomorrow|today|when)\b|зустріч|встреч|нарад|совещан|завтра|сьогодні|сегодня|коли|когда/i,
    en: ["Tomorrow at ten works for me. Shall I book the meeting room?", "I'm free in half an hour."],
    uk: ["Завтра о десятій мені зручно. Забронювати кімнату?", "За пів години я вільна."],
    ru: ["Завтра в десять мне удобно. Забронировать переговорную?", "Через полчаса я свободна."],
  },
  {
    on: /\border\b|замовл|заказ/i,
    en: ["Let me look it up... The order left yesterday."],
    uk: ["Зараз гляну... Замовлення поїхало вчора."],
    ru: ["Сейчас посмотрю... Заказ уехал вчера."],
  },
  {
    on: /\b(desk|customer|client|price|alder)\b|стіл|стол|клієнт|клиент|цін|цен|прайс/i,
    en: ["Customers like the Alder a lot. The prices are in the file that Hanna sent to its conference."],
    uk: ["Клієнтам дуже подобається «Вільха». Ціни у файлі від Ганни, в конференції про стіл."],
    ru: ["Клиентам очень нравится «Ольха». Цены в файле от Ханны, в конференции о столе."],
  },
  {
    on: /\b(how are you|how is it going|what's up)\b|як справи|як ти|як ви|як життя|как дела|как ты|как вы/i,
    en: [
      "Fine, thanks! A quiet day at the phones for once. And you?",
      "Very well. I look after our customers here, and you?",
    ],
    uk: [
      "Добре, дякую! Нарешті спокійний день на телефонах. А у вас?",
      "Усе гаразд. Дбаю про наших клієнтів. А ви як?",
    ],
    ru: [
      "Хорошо, спасибо! Наконец-то спокойный день на телефонах. А у вас?",
      "Всё в порядке. Забочусь о наших клиентах. А вы как?",
    ],
  },
  {
    on: /\b(hi|hello|hey|good (morning|day|afternoon|evening))\b|привіт|вітаю|добр(ий|ого|ое|ый)|привет|здравств/i,
    en: ["Hi {name}! What can I do for you?", "Hello {name}, nice to hear from you."],
    uk: ["Вітаю! Чим можу допомогти?", "Привіт! Рада вас чути."],
    ru: ["Здравствуйте, {name}! Чем могу помочь?", "Привет, {name}! Рада вас слышать."],
  },
  {
    on: /\b(who|what|where|why|how|which)\b.*\?|(?<!\p{L})(хто|що|де|чому|як\p{L}*|скільки|куди|кто|что|где|почему|как\p{L}*|сколько|куда)(?!\p{L}).*\?/iu,
    en: ["Good question. Let me ask around and come back to you.", "No idea, but Ingrid knows everything here."],
    uk: ["Гарне питання. Розпитаю й напишу.", "Не знаю, але Інгрід тут знає все."],
    ru: ["Хороший вопрос. Узнаю и напишу.", "Не знаю, но Ингрид здесь знает всё."],
  },
  {
    on: /\?\s*$/,
    en: ["I think so, yes. Samuel will know for certain.", "Hmm, not that I know of."],
    uk: ["Гадаю, так. Самуель знає напевно.", "Хм, про таке не чула."],
    ru: ["Думаю, да. Самуэль знает точно.", "Хм, о таком не слышала."],
  },
];

/** Used if no row matches. */
export const otherwise: Omit<Reply, "on"> = {
  en: ["Got it.", "Sounds good to me.", "I'll keep that in mind, {name}.", "Noted! Anything else?"],
  uk: ["Зрозуміла.", "Звучить добре.", "Матиму на увазі.", "Записала! Ще щось?"],
  ru: ["Поняла.", "Звучит хорошо.", "Буду иметь в виду, {name}.", "Записала! Что-нибудь ещё?"],
};

export const onPicture: Omit<Reply, "on"> = {
  en: ["Oh, nice! May I show this to the others?", "Thanks, I have it."],
  uk: ["О, гарно! Можна показати іншим?", "Дякую, отримала."],
  ru: ["О, красиво! Можно показать остальным?", "Спасибо, получила."],
};

/** The only answer of colleagues who are online but busy. Each of them has a variant of their own. */
export const busy: Omit<Reply, "on"> = {
  en: [
    "On a call right now, I'll write back later. Maya is free, if it can't wait.",
    "In the middle of something, I'll write later. Maya has time for you.",
    "Later today, all right? If it is urgent, ask Maya.",
  ],
  uk: [
    "Я зараз на дзвінку, напишу згодом. Майя вільна, якщо це терміново.",
    "Сьогодні багато справ, напишу пізніше. Майя має час.",
    "Можна згодом? Якщо терміново, спитайте Майю.",
  ],
  ru: [
    "Я сейчас на созвоне, напишу позже. Майя свободна, если это срочно.",
    "Сегодня много дел, напишу позже. У Майи есть время.",
    "Можно попозже? Если срочно, спросите Майю.",
  ],
};

/** Reactions of colleagues to messages in a conference. */
export const applause = ["1F44D", "2764", "1F4AF"];
