import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { byItself } from "./keyboard.ts";
import { shortened } from "./markup.ts";
import { ask } from "./overlays.ts";
import { text, words } from "./texts.ts";

const shownWords = 300;

/** Offers the user to copy a text that they wrote for a dialog they can't reach any more. */
export async function offerWords(written: string, title = text("unsent.mark"), about = ""): Promise<void> {
  const message = `${about}${shortened(written, shownWords)}`;
  const answers = { confirm: ovService.Lang(1104), cancel: words.close };
  const isWanted = await byItself(() => ask({ title, message, ...answers }));
  if (isWanted) void ovService.copyTextToClipboard(written);
}
