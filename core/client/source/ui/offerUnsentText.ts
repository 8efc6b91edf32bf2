import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";
import { runUnsolicited } from "./keyboardFocus.ts";
import { shorten } from "./markup.ts";
import { askConfirmation } from "./overlays.ts";
import { text, words } from "./texts.ts";

const maxPreviewLength = 300;

/** Offers the user to copy a text that they wrote for a dialog they can't reach any more. */
export async function offerUnsentText(written: string, title = text("unsent.mark"), about = ""): Promise<void> {
  const message = `${about}${shorten(written, maxPreviewLength)}`;
  const answers = { confirm: ovService.Lang(1104), cancel: words.close };
  const isWanted = await runUnsolicited(() => askConfirmation({ title, message, ...answers }));
  if (isWanted) void ovService.copyTextToClipboard(written);
}
