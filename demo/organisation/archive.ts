import type { Line } from "./conversations.ts";

/** Old messages for trying out the search. They are the same each time. */
const remarks: readonly (readonly [who: string, text: string])[] = [
  ["samuel", "The file server is back. Its new disks are twice as large."],
  ["dmytro", "Прес у цеху знову працює, дякую майстрам."],
  ["ingrid", "Parcels for the workshop lie at the reception until five."],
  ["victor", "The fair in Poznań brought eleven new customers."],
  ["natalia", "Отчёт за квартал сдан, спасибо всем, кто успел вовремя."],
  ["priya", "The price list is updated: oak tables cost two per cent more."],
  ["boris", "На складі закінчилися коробки, нові приїдуть у четвер."],
  ["leo", "Who has the key of the meeting room? Lemon cake for the finder."],
  ["hanna", "The photographer comes on Wednesday. Please tidy up your desks."],
  ["taras", "Лак «Горіх» сохне довше за дощу, врахуйте це в термінах."],
  ["tomas", "Release of the web shop went well; two small bugs are fixed."],
  ["chloe", "The new catalogue is at the printer's. First copies next week."],
  ["olena", "Луцьк просить зразки тканини, відправлю завтра."],
  ["samuel", "Please change your passwords before the end of the month."],
  ["ingrid", "Lost and found: one glove, one umbrella, a very small screwdriver."],
  ["victor", "Our order of the year: 140 chairs for the theatre."],
  ["galina", "Автобус сегодня опаздывает, начнём собрание на полчаса позже."],
];

/** Messages from almost a year ago until last week, every few days. */
export function archive(): Line[] {
  const lines: Line[] = [];
  for (let day = 358, at = 0; day > 8; day -= 1 + (at % 3), at++) {
    const [who, text] = remarks[(at * 5) % remarks.length] as (typeof remarks)[number];
    const clock = `${String(9 + (at % 8)).padStart(2, "0")}:${String((at * 13) % 60).padStart(2, "0")}`;
    lines.push([`${day}d ${clock}`, who, text]);
  }
  return lines;
}
