// node scripts/emojiPictures.ts FOLDER
// Creates the images in core/client/modules/smileys, one for each emoji in emojiCatalogue.ts. They are part of the
// repository, so this is only needed after a change there. First run `npm install emoji-datasource-google sharp` in
// FOLDER, outside the project.
import { mkdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { emojiWithPicture } from "../core/client/modules/ovtools/ovRenderer/emojiCatalogue.ts";

interface Emoji {
  unified: string;
  image: string;
}
type Sharp = (file: string) => { png(options: object): { toFile(file: string): Promise<unknown> } };

const [folder] = process.argv.slice(2);
if (!folder) throw new Error("Say in which folder the packages are installed.");
const tools = createRequire(join(resolve(folder), "package.json"));
const sharp: Sharp = tools("sharp");
const source = dirname(tools.resolve("emoji-datasource-google/emoji.json"));
const target = join(import.meta.dirname, "../core/client/modules/smileys");

const emoji: Emoji[] = JSON.parse(readFileSync(join(source, "emoji.json"), "utf8"));
const images = new Map(emoji.map(({ unified, image }) => [unified.replace("-FE0F", ""), image]));

mkdirSync(target, { recursive: true });
for (const character of emojiWithPicture) {
  const digits = character.toString(16).toUpperCase().padStart(4, "0");
  const image = images.get(digits);
  if (!image) throw new Error(`There is no picture of ${digits}.`);
  await sharp(join(source, "img/google/64", image))
    .png({ palette: true, quality: 60, effort: 10 })
    .toFile(join(target, `${digits}.png`));
}
