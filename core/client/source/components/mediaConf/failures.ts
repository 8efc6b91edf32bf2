import { toast } from "../../ui/overlays.ts";
import { type TextKey, text } from "../../ui/texts.ts";

const texts: Record<string, TextKey> = {
  insecure: "mediaConf.insecure",
  denied: "microphone.denied",
  nodevice: "microphone.none",
};

/**
 * Shows why the user can't take part: what is wrong with the microphone, or else that the conference can't be reached.
 */
export function showMediaError(reason: string): void {
  toast(text(texts[reason] ?? "mediaConf.failed"), "error");
}
