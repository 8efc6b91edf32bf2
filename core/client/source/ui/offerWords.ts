import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { shortened } from "./markup.ts";
import { showNews } from "./newsBox.ts";
import { text, words } from "./texts.ts";

const shownWords = 300;

/** Hands the user what he wrote for a place that he can't reach. */
export async function offerWords(written: string, title = text("unsent.mark"), about = ""): Promise<void> {
  const message = `${about}${shortened(written, shownWords)}`;
  const answers = { confirm: ovService.Lang(1104), cancel: words.close };
  const isWanted = await showNews({ title, message, ...answers });
  if (isWanted) void ovService.copyTextToClipboard(written);
}
