/**
 * Notices from the developers of the client to every new user. A copy is stored for each user on first use, so notices
 * that are added here only reach users without a copy.
 */
import { ntfType } from "../../../modules/cmd/enums.ts";
import type { NoticeRow } from "../../service/localTables.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type Markup, markup } from "../../ui/markup.ts";

/** Keeps apart the row IDs of several users on one computer. */
const NTF_OWNER_STRIDE = 100_000;

/** Replaced with the user's name when the notice is shown. */
const you = "%firstnameordisplayname%";

type Wording = readonly [title: string, ...paragraphs: string[]];

interface Template {
  type: number;
  forUsers?: 1;
  en: Wording | null;
  ru: Wording;
  uk: Wording;
}

const { ANDROID_SETUP, COMMON, GAME, IOS_SETUP, LINUXMACWEB, UTP } = ntfType;

const templates: readonly Template[] = [
  {
    type: COMMON,
    en: [
      "Welcome!",
      `Welcome to Orvane, ${you}!`,
      "Choose a colleague in the contacts and write the first message. If something doesn't work as you expect, ask the administrator of your server.",
    ],
    ru: [
      "Добро пожаловать!",
      `Добро пожаловать в Orvane, ${you}!`,
      "Выберите коллегу в контактах и напишите первое сообщение. Если что-то работает не так, как вы ждёте, спросите администратора вашего сервера.",
    ],
    uk: [
      "Ласкаво просимо!",
      `Ласкаво просимо до Orvane, ${you}!`,
      "Оберіть колегу в контактах і напишіть перше повідомлення. Якщо щось працює не так, як ви очікуєте, запитайте адміністратора вашого сервера.",
    ],
  },
  { type: ANDROID_SETUP, en: ["Orvane for Android"], ru: ["Orvane для Android"], uk: ["Orvane для Android"] },
  {
    type: COMMON,
    forUsers: 1,
    en: [
      "Remote offices",
      "Colleagues in other offices and at home can use the same chat over the internet. The administrator opens the server's port and gives them its address.",
    ],
    ru: [
      "Удалённые офисы",
      "Коллеги из других офисов и из дома могут пользоваться тем же чатом через интернет. Администратор открывает порт сервера и сообщает им адрес.",
    ],
    uk: [
      "Віддалені офіси",
      "Колеги з інших офісів і з дому можуть користуватися тим самим чатом через інтернет. Адміністратор відкриває порт сервера й повідомляє їм адресу.",
    ],
  },
  {
    type: LINUXMACWEB,
    en: [
      "macOS, Linux and the browser",
      "Orvane also runs on macOS and Linux. In a browser it needs no installation at all.",
    ],
    ru: [
      "macOS, Linux и браузер",
      "Orvane работает также на macOS и Linux. В браузере его не нужно даже устанавливать.",
    ],
    uk: [
      "macOS, Linux і браузер",
      "Orvane працює також на macOS і Linux. У браузері його навіть не потрібно встановлювати.",
    ],
  },
  {
    type: COMMON,
    forUsers: 1,
    en: [
      "A support chat for your web site",
      "Visitors of your company's web site write in a small window there, and their messages arrive here, as those of colleagues do.",
    ],
    ru: [
      "Чат поддержки для вашего сайта",
      "Посетители сайта компании пишут в небольшом окне, а их сообщения приходят сюда, как сообщения коллег.",
    ],
    uk: [
      "Чат підтримки для вашого сайту",
      "Відвідувачі сайту компанії пишуть у невеликому вікні, а їхні повідомлення надходять сюди, як повідомлення колег.",
    ],
  },
  {
    type: UTP,
    forUsers: 1,
    en: null,
    ru: [
      "Помощь с настройкой",
      "Если настройка сервера отнимает слишком много времени, её можно поручить разработчику. Это платная услуга.",
    ],
    uk: [
      "Допомога з налаштуванням",
      "Якщо налаштування сервера забирає забагато часу, його можна доручити розробнику. Це платна послуга.",
    ],
  },
  {
    type: COMMON,
    forUsers: 1,
    en: [
      "Active Directory",
      "1. Group policies install the client on all computers.",
      "2. People sign in without typing a login or a password.",
      "3. The company's structure and contacts come from the directory.",
    ],
    ru: [
      "Active Directory",
      "1. Групповые политики устанавливают клиент на все компьютеры.",
      "2. Люди входят без ввода логина и пароля.",
      "3. Структура компании и контакты берутся из каталога.",
    ],
    uk: [
      "Active Directory",
      "1. Групові політики встановлюють клієнт на всі комп'ютери.",
      "2. Люди входять без введення логіна й пароля.",
      "3. Структура компанії та контакти беруться з каталогу.",
    ],
  },
  {
    type: COMMON,
    en: ["From a flash drive", "The portable client runs from a flash drive and leaves nothing on the computer."],
    ru: ["С флешки", "Переносной клиент работает с флешки и ничего не оставляет на компьютере."],
    uk: ["З флешки", "Переносний клієнт працює з флешки й нічого не залишає на комп'ютері."],
  },
  {
    type: UTP,
    forUsers: 1,
    en: [
      "An installer of your own",
      "The maker builds an installer in which your server's address, settings and plugins are set already. This is a paid service.",
    ],
    ru: [
      "Собственный установщик",
      "Разработчик собирает установщик, в котором уже заданы адрес вашего сервера, настройки и плагины. Это платная услуга.",
    ],
    uk: [
      "Власний інсталятор",
      "Розробник збирає інсталятор, у якому вже задано адресу вашого сервера, налаштування та плагіни. Це платна послуга.",
    ],
  },
  {
    type: GAME,
    en: null,
    ru: [
      "Викторина в чате",
      "Робот-ведущий задаёт вопросы в конференции и считает очки. Спросите о нём администратора.",
    ],
    uk: [
      "Вікторина в чаті",
      "Робот-ведучий ставить запитання в конференції й рахує бали. Запитайте про нього адміністратора.",
    ],
  },
  {
    type: COMMON,
    en: ["Tell others", `${you}, if Orvane helps you in your work, tell your friends and colleagues about it.`],
    ru: ["Расскажите другим", `${you}, если Orvane помогает вам в работе, расскажите о нём друзьям и коллегам.`],
    uk: ["Розкажіть іншим", `${you}, якщо Orvane допомагає вам у роботі, розкажіть про нього друзям і колегам.`],
  },
  {
    type: COMMON,
    en: [
      "Kanban board",
      "Tasks and projects have a board of their own. Its button stands above the dialogues, if your server has it.",
    ],
    ru: [
      "Канбан-доска",
      "У задач и проектов есть собственная доска. Её кнопка стоит над диалогами, если доска есть на вашем сервере.",
    ],
    uk: [
      "Канбан-дошка",
      "Завдання та проєкти мають власну дошку. Її кнопка стоїть над діалогами, якщо дошка є на вашому сервері.",
    ],
  },
  {
    type: COMMON,
    en: [
      "Forum",
      "What is to be found again in a year belongs into the forum. Its button stands above the dialogues, if your server has it.",
    ],
    ru: [
      "Форум",
      "То, что должно найтись и через год, место на форуме. Его кнопка стоит над диалогами, если форум есть на вашем сервере.",
    ],
    uk: [
      "Форум",
      "Те, що має знайтися й за рік, має місце на форумі. Його кнопка стоїть над діалогами, якщо форум є на вашому сервері.",
    ],
  },
  {
    type: COMMON,
    forUsers: 1,
    en: [
      "Scripts on the server",
      `${you}, scripts on the chat server answer questions, watch other systems and tell of their news.`,
    ],
    ru: [
      "Скрипты на сервере",
      `${you}, скрипты на сервере чата отвечают на вопросы, следят за другими системами и сообщают их новости.`,
    ],
    uk: [
      "Скрипти на сервері",
      `${you}, скрипти на сервері чату відповідають на запитання, стежать за іншими системами й повідомляють їхні новини.`,
    ],
  },
  {
    type: COMMON,
    forUsers: 1,
    en: ["Scripts to order", "What your organisation needs can be written by the maker. This is a paid service."],
    ru: ["Скрипты на заказ", "То, что нужно вашей организации, может написать разработчик. Это платная услуга."],
    uk: ["Скрипти на замовлення", "Те, що потрібно вашій організації, може написати розробник. Це платна послуга."],
  },
  {
    type: IOS_SETUP,
    en: ["Orvane for iPhone and iPad"],
    ru: ["Orvane для iPhone и iPad"],
    uk: ["Orvane для iPhone та iPad"],
  },
];

/** Returns the notices as database rows of the current user. */
export function templateNtf(): NoticeRow[] {
  const uin_owner = ovConst.UserInfo.UIN;
  return templates.map(({ type, forUsers = 0, en, ru, uk }, index) => {
    const wordings = { EN: en, RU: ru, UA: uk };
    const each = (say: (wording: Wording | null) => string) =>
      Object.fromEntries(Object.entries(wordings).map(([language, wording]) => [language, say(wording)]));
    const hasBody = ru.length > 1;
    return {
      id: uin_owner * NTF_OWNER_STRIDE + index + 1,
      uin_owner,
      MsgType: type,
      MsgTitleJSON: each((wording) => wording?.[0] ?? ""),
      MsgBodyJSON: hasBody ? each((wording) => paragraphs(wording?.slice(1) ?? []).text) : {},
      LockLang: en ? "" : "RU,UA",
      ForUsers: forUsers,
      ForApp: "",
      OnlyForVer: "",
      Actual: true,
      Viewed: false,
    };
  });
}

const paragraphs = (texts: readonly string[]): Markup => markup`${texts.map((text) => markup`<p>${text}</p>`)}`;
