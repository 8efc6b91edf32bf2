import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { attachActions } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { text } from "../../ui/texts.ts";

/** Adds voice messages to the attachment menu. */
export function addVoiceMessages(root: RootScope, getDialog: () => OpenDialog | undefined): void {
  const withWindow = lazyLoad(async () => (await import("./index.ts")).showAudioMessageModal);
  attachActions.add({
    id: "sendVoiceMsgBtn",
    group: "attach",
    order: 6,
    icon: "microphone",
    label: () => text("voice.title"),
    run: () => withWindow((show) => show(root, getDialog)),
  });
}
