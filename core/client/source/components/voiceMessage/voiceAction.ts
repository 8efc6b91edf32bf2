import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";

/** Adds voice messages to the attachment menu. */
export function addVoiceMessages(root: RootScope, getDialog: () => OpenDialog | undefined): void {
  const withWindow = lazyLoad(async () => (await import("./index.ts")).showAudioMessageModal);
  attachActions.add({
    id: "sendVoiceMsgBtn",
    group: "attach",
    order: 6,
    icon: "microphone",
    label: () => ovService.Lang({ id: 776, from: "common" }),
    run: () => withWindow((show) => show(root, getDialog)),
  });
}
