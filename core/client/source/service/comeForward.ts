import { CMD } from "../../modules/cmd/cmd.ts";
import { tellHost } from "../../modules/ovtools/other/askHost.ts";
import { toast } from "../ui/overlays.ts";
import { text } from "../ui/texts.ts";

/** A busy computer takes so long to bring the window forward, in milliseconds. */
const longestWay = 5000;
let lastCall = Number.NEGATIVE_INFINITY;
/** The window has taken the keyboard from the program beside it, and nobody has turned to it since. */
let isUnasked = false;
/** What Enter was to send then. */
let doubted: string | undefined;

/** Brings the window forward for something that its user has not asked for. */
export function comeForward(stay = false, isBroadcast = false): void {
  // Everybody notices one that was out of sight.
  if (!document.hasFocus() && document.visibilityState === "visible") lastCall = performance.now();
  tellHost(CMD.ce_show_on_top, stay, isBroadcast);
}

globalThis.addEventListener?.("focus", ({ timeStamp }) => {
  isUnasked = timeStamp - lastCall < longestWay;
  doubted = undefined;
  lastCall = Number.NEGATIVE_INFINITY;
});
const takeMouse = () => {
  isUnasked = false;
};
globalThis.addEventListener?.("pointerdown", takeMouse, { capture: true });

/** What the keys do may be meant for the program beside the window. */
export const isInDoubt = (): boolean => isUnasked;

/** Whether Enter may send the text. In doubt, as it may be a command or a password, its user presses the key once more. */
export function isMeantHere(written: string): boolean {
  if (!isUnasked || !written.trim()) return true;
  if (written !== doubted) {
    doubted = written;
    toast(text("send.again"));
    return false;
  }
  isUnasked = false;
  return true;
}
