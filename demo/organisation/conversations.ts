import { readFileSync } from "node:fs";
import { join } from "node:path";
import { archive } from "./archive.ts";
import {
  type Body,
  call,
  calling,
  code,
  file,
  film,
  folder,
  picture,
  qrCode,
  reply,
  styled,
  table,
  tune,
} from "./bodies.ts";

/**
 * A message of a conversation. `when` is "3d 09:12" (three days ago at that time) or "25m" (minutes ago). The last item
 * contains reactions and later changes.
 */
export type Line = [when: string, who: string, said: string | Body, after?: After];

export interface After {
  /** Codes of the reactions, with the logins of the people who chose them. */
  reactions?: Record<string, string[]>;
  /** The text to which the author changed the message a minute later. */
  edited?: string;
  /** Whether the author deleted the message a minute later. */
  erased?: true;
}

export interface Talk {
  /** Logins of the members, two for a private dialog. */
  people: string[];
  /** Undefined for a private dialog. */
  conference?: { name: string; topic: string };
  lines: Line[];
  /** Number of unread messages at the end, by login. */
  unread?: Record<string, number>;
}

const [thumbsUp, heart, laugh, wow, eyes, check, hundred, beer] = [
  "1F44D",
  "2764",
  "1F606",
  "1F62F",
  "1F440",
  "2705",
  "1F4AF",
  "1F37A",
];

const readPicture = (name: string) => () => readFileSync(join(import.meta.dirname, "../pictures", name));
const drawing = (name: string) => readPicture(`${name}.jpg`);

const colleagues = [
  "ann",
  "boris",
  "olena",
  "maya",
  "victor",
  "ingrid",
  "leo",
  "chloe",
  "priya",
  "tomas",
  "samuel",
  "noah",
];
const moreColleagues = [
  "hanna",
  "emma",
  "oliver",
  "jonas",
  "zofia",
  "dmytro",
  "taras",
  "andrii",
  "mykola",
  "sofiia",
  "yurii",
];
const others = ["iryna", "kateryna", "pavlo", "natalia", "sergey", "galina", "lucas"];

export const conversations: Talk[] = [
  {
    people: ["ingrid", ...colleagues, ...moreColleagues, ...others],
    conference: { name: "Everyone", topic: "News for all of us" },
    unread: { ann: 2, boris: 2, olena: 2 },
    lines: [
      ...archive(),
      [
        "6d 09:05",
        "ingrid",
        "Good morning! The new coffee machine has arrived. It has more buttons than our server room, so please read the card beside it first.",
        { reactions: { [laugh]: ["leo", "priya", "ann"], [heart]: ["olena"] } },
      ],
      ["6d 09:21", "samuel", "More buttons than the server room and a better uptime, I hope."],
      ["6d 11:40", "natalia", "Коллеги, напоминаю: авансовые отчёты за поездки сдаём до пятницы."],
      ["6d 11:52", "olena", "Наші вже здали, усі троє.", { reactions: { [thumbsUp]: ["natalia"] } }],
      [
        "4d 10:00",
        "victor",
        "Our first half-year in the web shop: from 42 orders in January to 88 in June. Thank you, all of you.",
        { reactions: { [heart]: ["ann", "hanna", "olena", "ingrid"], [beer]: ["taras", "leo", "tomas"] } },
      ],
      ["4d 10:01", "victor", picture("orders.jpg", drawing("orders"))],
      ["4d 10:14", "dmytro", reply(2, "Дякуємо! Цех готовий і до сотні, аби склад устигав.")],
      [
        "4d 10:17",
        "boris",
        "Склад устигне, якщо хтось нарешті полагодить другий навантажувач.",
        { reactions: { [laugh]: ["dmytro", "sofiia"] } },
      ],
      [
        "2d 15:30",
        "ingrid",
        "The move to the second floor is set for the 1st. Here is the plan; yellow desks are still free.",
      ],
      ["2d 15:31", "ingrid", picture("office-plan.jpg", drawing("office-plan"), "Second floor")],
      ["2d 15:44", "tomas", "I take the one by the window before Leo sees this.", { reactions: { [eyes]: ["leo"] } }],
      ["2d 15:45", "leo", "Leo has seen this."],
      [
        "1d 16:20",
        "ingrid",
        table([
          ["Day", "Lunch"],
          ["Monday", "Tomato soup, lasagne"],
          ["Tuesday", "Borscht, varenyky"],
          ["Wednesday", "Lentil curry"],
          ["Thursday", "Fish and potatoes"],
          ["Friday", "Pizza"],
        ]),
      ],
      ["1d 16:25", "taras", "Вівторок мій.", { reactions: { [hundred]: ["boris", "andrii"] } }],
      ["95m", "samuel", "Tomorrow at 20:00 the file server restarts. It takes ten minutes; save your work before."],
      ["40m", "ingrid", "And there is cake in the kitchen. Zofia has been with us for five years today!"],
    ],
  },
  {
    people: ["ann", "leo", "olena", "boris", "chloe", "dmytro", "hanna", "priya"],
    conference: { name: "New desk: Alder", topic: "From the sketch to the shop" },
    unread: { boris: 1 },
    lines: [
      [
        "5d 09:30",
        "ann",
        "Welcome to the Alder project. Goal: the desk is in the shop in six weeks. Let us keep everything about it in here.",
      ],
      ["5d 09:34", "leo", "The second prototype stands in the studio. Legs are 4 mm thinner and it no longer wobbles."],
      ["5d 09:41", "dmytro", "Тонші ніжки - добре, але болт М8 туди вже не влізе. Ставимо М6?"],
      [
        "5d 09:48",
        "leo",
        reply(1, "M6 is fine, I checked the load: 140 kg."),
        { reactions: { [thumbsUp]: ["dmytro", "ann"] } },
      ],
      ["5d 13:15", "hanna", "Two of our dealers ask for a version in white oak. Possible?"],
      ["5d 13:22", "dmytro", "Можливо, плюс 12 % до ціни й тиждень до строку."],
      [
        "3d 10:02",
        "ann",
        table([
          ["Part", "Material", "Supplier"],
          ["Top", "Alder, 27 mm", "in house"],
          ["Legs", "Ash", "in house"],
          ["Cable tray", "Steel, powder-coated", "Nordmet"],
          ["Screws", "M6 x 40", "stock"],
        ]),
      ],
      ["3d 10:10", "boris", "Гвинтів М6 на складі 3 200, вистачить на 130 столів."],
      ["3d 10:12", "ann", "Then the first 100 are safe. Thank you, Boris!"],
      ["3d 16:48", "priya", "The configurator can show it. Sizes are data, nothing else to build:"],
      [
        "3d 16:49",
        "priya",
        code(
          'export const alder = {\n  widths: [120, 140, 160],\n  depth: 70,\n  woods: ["alder", "white oak"],\n  price: (width, wood) => 390 + (width - 120) * 2 + (wood === "white oak" ? 47 : 0),\n};',
        ),
      ],
      ["3d 16:55", "leo", "That reads better than our price list.", { reactions: { [laugh]: ["priya", "hanna"] } }],
      ["2d 11:20", "chloe", "Photos are booked for Thursday. I need one desk, one plant and somebody with nice hands."],
      [
        "2d 11:26",
        "olena",
        "Руки - це до Тараса, рослина моя.",
        { reactions: { [laugh]: ["chloe", "ann", "dmytro"] } },
      ],
      [
        "1d 09:58",
        "hanna",
        file(
          "alder-prices.csv",
          "size;wood;price\n120;alder;390\n140;alder;430\n160;alder;470\n120;white oak;437\n140;white oak;477\n160;white oak;517\n",
        ),
      ],
      [
        "1d 10:00",
        "hanna",
        folder({
          "Alder desk/prices.csv": "size;price\n120;390\n140;430\n160;470\n",
          "Alder desk/drawings/floor plan.jpg": drawing("office-plan")(),
          "Alder desk/drawings/orders.jpg": drawing("orders")(),
          "Alder desk/texts/english.txt": "A desk of alder, oiled by hand. It stays when you move.\n",
          "Alder desk/texts/українською.txt": "Стіл з вільхи, вручну вкритий олією. Він їде з вами.\n",
        }),
      ],
      [
        "1d 10:03",
        "olena",
        "Для нашого ринку беру ті самі ціни. Оновлю каталог сьогодні.",
        { edited: "Для нашого ринку беру ті самі ціни. Оновлю каталог до обіду." },
      ],
      [
        "1d 14:30",
        "leo",
        tune("jingle.wav", [
          [392, 0.3],
          [523, 0.3],
          [659, 0.3],
          [784, 0.5],
          [659, 0.25],
          [784, 0.9],
        ]),
      ],
      ["1d 14:31", "leo", "A first idea for the tune under the video. Be kind."],
      [
        "1d 14:37",
        "ann",
        "I have had it in my head since you played it. So: yes.",
        { reactions: { [heart]: ["leo"] } },
      ],
      ["130m", "dmytro", "Перші п'ять стільниць готові, лак сохне до завтра."],
      ["70m", "hanna", calling("ann", "Ann Miller", "could the dealers see them on Friday?")],
      ["55m", "ann", "Yes! Leo and I come down after lunch to choose the nicest one."],
    ],
  },
  {
    people: ["olena", "boris", "taras", "sofiia", "iryna", "andrii", "ann"],
    conference: { name: "Кава та обід", topic: "Хто, де і коли" },
    lines: [
      ["4d 12:10", "taras", "Хто на обід? Сьогодні вареники."],
      ["4d 12:11", "sofiia", "Я!", { reactions: { "1F44D": ["taras"] } }],
      ["4d 12:12", "olena", "Буду о пів на першу, займіть місце."],
      ["2d 10:30", "iryna", "Кава через п'ять хвилин. Нова машина вміє какао, перевірено."],
      ["2d 10:33", "boris", "Яка кнопка?"],
      ["2d 10:34", "iryna", "Третя зверху. НЕ друга.", { reactions: { [laugh]: ["boris", "taras", "olena"] } }],
      ["2d 10:41", "boris", "Запізно. Друга - це помити машину."],
      [
        "1d 12:05",
        "ann",
        "Is there room for one more today? I promise to order in Ukrainian.",
        { reactions: { [heart]: ["olena", "sofiia"] } },
      ],
      ["1d 12:07", "olena", "Завжди! Повторюй: «борщ зі сметаною, будь ласка»."],
      ["1d 12:09", "ann", "Борщ зі сметаною, будь ласка!", { reactions: { [hundred]: ["olena", "taras", "boris"] } }],
    ],
  },
  {
    people: ["ann", "leo"],
    lines: [
      ["5d 17:02", "leo", "Do you have five minutes for the drawer front? I am between two versions."],
      ["5d 17:04", "ann", "Always. Send both."],
      ["5d 17:05", "leo", "On my way, it is easier to hold them."],
      ["2d 09:15", "ann", "The Alder drawings are due on Friday. Shall I take the cable tray off your list?"],
      ["2d 09:20", "leo", "Please! Then I finish the legs today.", { reactions: { [heart]: ["ann"] } }],
      [
        "2d 17:45",
        "leo",
        styled(
          "Status: [font style=b color=#2f8f83]legs done[/font], [font style=b color=#c0562f]top tomorrow[/font].",
        ),
      ],
      ["1d 11:08", "leo", call("leo", "ann", 312)],
      ["1d 11:15", "ann", "As agreed: 18 mm radius on the corners, and we show Victor on Monday."],
      ["80m", "leo", "The third rocker doesn't tip over any more. Turn the sound on."],
      ["79m", "leo", film("rocking-chair.webm", readPicture("rocking-chair.webm"), 8)],
      ["70m", "leo", "Here is the code of the model for the viewer on your phone."],
      ["69m", "leo", qrCode("alder/prototype-2")],
    ],
  },
  {
    people: ["ann", "maya"],
    unread: { ann: 2 },
    lines: [
      ["3d 14:20", "ann", "Maya, do customers ask for longer cables on the lamp?"],
      ["3d 14:26", "maya", "Every week. Two metres would end that.", { reactions: { [check]: ["ann"] } }],
      ["12m", "maya", "Hi Ann! Good to see you here."],
      [
        "11m",
        "maya",
        "Write me a line if you like: I am at my desk and I do answer. You can also react to this message or answer it; its menu opens with a right click.",
      ],
    ],
  },
  {
    people: ["ann", "boris"],
    lines: [
      ["6d 08:50", "ann", "Boris, can the studio get six boards of alder for the next prototype?"],
      ["6d 09:10", "boris", "Yes. Taras brings them before lunch."],
      ["6d 12:20", "ann", "They are here, thank you!", { reactions: { [thumbsUp]: ["boris"] } }],
      ["1d 15:02", "boris", "The cable trays came today. One box is dented, the parts are fine."],
      ["1d 15:06", "ann", "Good. Please keep the box for Chloe, she collects props."],
    ],
  },
  {
    people: ["ann", "olena"],
    lines: [
      ["3d 09:00", "olena", "Good morning! A school in Lviv wants 60 desks. Can the Alder be 5 cm lower?"],
      ["3d 09:12", "ann", "For children? Then 8 cm. I will draw a version."],
      ["3d 09:13", "olena", "You are the best.", { reactions: { [heart]: ["ann"] } }],
      ["1d 17:30", "ann", "It is drawn. Dmytro says two weeks."],
      ["1d 17:34", "olena", "I will tell them tomorrow!", { edited: "I have told them. They are happy!" }],
    ],
  },
  {
    people: ["ann", "yurii"],
    lines: [
      ["1d 10:20", "ann", "Yurii, is the van already on its way with the boards?"],
      ["1d 10:26", "yurii", "Yes, three more stops. The menu above shows you where I am."],
    ],
  },
  {
    people: ["ann", "samuel"],
    lines: [
      ["12d 10:00", "ann", "My screen stays dark after lunch."],
      ["12d 10:02", "samuel", "Is the cable in?"],
      ["12d 10:03", "ann", "Which cable?", { erased: true }],
      ["12d 10:04", "ann", "It works now. We never speak of this again."],
      ["12d 10:05", "samuel", "Of what?", { reactions: { [laugh]: ["ann"] } }],
    ],
  },
  {
    people: ["boris", "maya"],
    unread: { boris: 2 },
    lines: [
      ["14m", "maya", "Вітаю, Борисе! Добре, що ви тут."],
      [
        "13m",
        "maya",
        "Напишіть мені щось: я на місці й відповідаю. На це повідомлення можна зреагувати або відповісти - меню відкриває права кнопка миші.",
      ],
    ],
  },
  {
    people: ["boris", "olena"],
    lines: [
      ["4d 16:10", "olena", "Борисе, скільки стільців «Верба» лишилося?"],
      ["4d 16:18", "boris", "Сорок два. Тридцять уже обіцяні Одесі."],
      ["4d 16:20", "olena", "Дванадцять бронюю для Луцька.", { reactions: { [check]: ["boris"] } }],
      ["1d 08:45", "boris", call("boris", "olena", -1)],
      ["1d 08:52", "olena", "Була за кермом. Що сталося?"],
      ["1d 08:55", "boris", "Нічого, машина до Луцька виїхала раніше.", { reactions: { [heart]: ["olena"] } }],
      ["80m", "olena", "Луцьк прийняв усе, дякують за пакування."],
    ],
  },
  {
    people: ["boris", "sergey"],
    lines: [
      ["2d 13:00", "sergey", "Борис, не хватает накладной № 214 за прошлый вторник."],
      ["2d 13:25", "boris", "Нашёл, она уехала с водителем. Завтра будет у вас."],
      ["1d 10:12", "sergey", "Получил, спасибо!", { reactions: { [thumbsUp]: ["boris"] } }],
    ],
  },
  {
    people: ["olena", "maya"],
    unread: { olena: 2 },
    lines: [
      ["16m", "maya", "Вітаю, Олено! Добре, що ви тут."],
      [
        "15m",
        "maya",
        "Напишіть мені щось: я на місці й відповідаю. На це повідомлення можна зреагувати або відповісти - меню відкриває права кнопка миші.",
      ],
    ],
  },
  {
    people: ["olena", "iryna"],
    lines: [
      ["2d 14:00", "iryna", "Клієнт із Полтави питає про знижку на двадцять столів."],
      ["2d 14:08", "olena", "П'ять відсотків, а якщо візьмуть і стільці - сім."],
      ["2d 15:31", "iryna", "Беруть зі стільцями!", { reactions: { [wow]: ["olena"], [beer]: ["olena"] } }],
      ["180m", "iryna", "Договір у папці, лишився твій підпис."],
    ],
  },
];
