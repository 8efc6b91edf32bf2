import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import type { NewPerson } from "../people.ts";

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

/** Any number of people, the same ones each time, to see how a client bears a large directory. */
export function crowd(count: number): NewPerson[] {
  return Array.from({ length: count }, (_, n) => {
    const sex = 1 + (n % 2);
    const name = `${pick(sex === 2 ? women : men, n >> 1)} ${pick(families, Math.floor(n / 7))}`;
    const team = `${pick(places, Math.floor(n / 640))}/${pick(teams, Math.floor(n / 80))}/Team ${1 + Math.floor(n / 20)}`;
    const presence = n % 3 === 0 ? CMD.userStates.online : CMD.userStates.offline;
    return { login: `crowd${n + 1}`, name, sex, presence, profile: { WorkDept: team } };
  });
}
