import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { post, privateDialog } from "../dialogs.ts";
import type { Hub } from "../hub.ts";
import { findPerson, type NewPerson } from "../people.ts";

const women = [
  "Anna",
  "Beatrice",
  "Clara",
  "Dora",
  "Elif",
  "Freya",
  "Greta",
  "Hilda",
  "Оксана",
  "Марія",
  "Юлія",
  "Дарина",
  "Вера",
  "Нина",
];
const men = [
  "Adam",
  "Bruno",
  "Carl",
  "David",
  "Emil",
  "Felix",
  "Gustav",
  "Hugo",
  "Остап",
  "Петро",
  "Роман",
  "Богдан",
  "Игорь",
  "Павел",
];
const families = [
  "Abel",
  "Brandt",
  "Castro",
  "Dahl",
  "Egger",
  "Fontana",
  "Gruber",
  "Holm",
  "Iversen",
  "Janssen",
  "Krause",
  "Lopez",
  "Ґонта",
  "Ткаченко",
  "Поліщук",
  "Мороз",
  "Савчук",
  "Клименко",
  "Соколов",
  "Зайцева",
];
const places = ["Kyiv", "Lviv", "Odesa", "Berlin", "Porto", "Oslo", "Харків", "Полтава"];
const teams = ["Sales", "Support", "Production", "Logistics", "Закупівлі", "Бухгалтерия"];

const pick = <Item>(items: Item[], number: number): Item => items[number % items.length] as Item;

/** Creates any number of people, the same ones each time, to test clients with a large directory. */
export function crowd(count: number): NewPerson[] {
  return Array.from({ length: count }, (_, n) => {
    const sex = 1 + (n % 2);
    const name = `${pick(sex === 2 ? women : men, n >> 1)} ${pick(families, Math.floor(n / 7))}`;
    const team = `${pick(places, Math.floor(n / 640))}/${pick(teams, Math.floor(n / 80))}/Team ${1 + Math.floor(n / 20)}`;
    const presence = n % 3 === 0 ? CMD.userStates.online : CMD.userStates.offline;
    return { login: `crowd${n + 1}`, name, sex, presence, profile: { WorkDept: team } };
  });
}

/**
 * Posts a message to a person from each of the first `count` people of the crowd, a minute apart. Every tenth is
 * unread.
 */
export function greetings(hub: Hub, login: string, count: number): void {
  const { store } = hub;
  const uin = findPerson(store, { login })?.uin ?? 0;
  store.together(() => {
    for (let n = 1; n <= count; n++) {
      const author = findPerson(store, { login: `crowd${n}` })?.uin ?? 0;
      const dialog = privateDialog(store, author, uin);
      const time = Date.now() - (count - n) * 60_000;
      const { idx } = post(hub, dialog, author, CMD.msgType.TEXT, `Good morning, this is number ${n}`, time);
      if (n % 10) store.run("UPDATE members SET got = ?, read = ? WHERE dialog = ?", idx, idx, dialog.id);
    }
  });
}
