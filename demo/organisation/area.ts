import { readFileSync } from "node:fs";
import { join } from "node:path";
import { addToFileArea, publicOwner } from "../fileArea.ts";
import type { FileStore } from "../files.ts";
import type { Store } from "../store.ts";

const DAY = 24 * 60 * 60_000;
const picture = (name: string) => readFileSync(join(import.meta.dirname, "../pictures", name));

const publicFiles: [path: string, days: number, content: string | Buffer][] = [
  ["/Workshop/Office plan.jpg", 40, picture("office-plan.jpg")],
  ["/Workshop/Opening hours.txt", 12, "Monday to Friday 8:00 to 18:00\r\nSaturday 10:00 to 14:00\r\n"],
  ["/Forms/Holiday request.txt", 90, "Name:\r\nFrom:\r\nTo:\r\nWho takes over:\r\n"],
  ["/Forms/Order of material.csv", 33, "Article;Quantity;Needed by\r\nLinden board 20 mm;12;\r\n"],
  ["/Прайс-лист.csv", 5, "Назва;Ціна\r\nСтіл дубовий;14500\r\nПолиця;2300\r\n"],
  ["/Read me first.txt", 200, "Everybody can take files from here. Ask Samuel to put something in.\r\n"],
];

/** Fills the server's file area: the public folder, and one for each trial user. */
export async function fillFileArea(store: Store, files: FileStore, people: number[]): Promise<void> {
  const put = (owner: number, [path, days, content]: (typeof publicFiles)[number]) =>
    addToFileArea(store, files, owner, path, Buffer.from(content), Date.now() - days * DAY);
  for (const file of publicFiles) await put(publicOwner, file);
  for (const uin of people) {
    await put(uin, ["/My orders.jpg", 8, picture("orders.jpg")]);
    await put(uin, ["/Notes/To do.txt", 2, "Call the supplier\r\nMeasure the shelf in room 12\r\n"]);
  }
}
