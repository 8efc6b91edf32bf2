import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { dialogActions } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import type { OvChatBackground } from "../../service/ovChatBackground.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

/** Messages that remain when the user clears the loaded history. */
const remainingMessages = 40;

/** Adds the actions for a dialog as a whole. */
export function addDialogActions(root: RootScope, backgrounds: OvChatBackground): void {
  function clear({ isConference, number }: OpenDialog, kept: number, forGood = false): void {
    root.$broadcast(isConference ? "clearConfHistory" : "clearPrivHistory", [number, kept, forGood]);
  }
  dialogActions.add({
    id: "clearMsgHistoryBtn",
    group: "history",
    order: 1,
    icon: "calendar",
    label: () => text("conversation.hideEarlier"),
    run: (dialog) => clear(dialog, remainingMessages),
  });
  dialogActions.add({
    id: "clearChatWindowBtn",
    group: "history",
    order: 2,
    icon: "eraser",
    label: () => text("conversation.clear"),
    run: (dialog) => clear(dialog, 0, true),
  });
  dialogActions.add({
    id: "chatBackgroundBtn",
    group: "view",
    order: 2,
    icon: "picture-o",
    label: () => text("background.title"),
    run: ({ id }) => void root.$broadcast("showChatBackground", [{ dialog: id, backgrounds }]),
  });
  dialogActions.add({
    id: "quitFromConf",
    group: "leave",
    icon: "sign-out",
    right: CMD.RS.QAllowExitTextConfs,
    label: () => text("conf.leave"),
    fits: ({ isConference }) => isConference,
    run: ({ number }) => void root.$broadcast("leaveConf", [number]),
  });
  dialogActions.add({
    id: "closePrivate",
    group: "leave",
    icon: "sign-out",
    key: { key: ovConst.keyCodes.f4, ctrlKey: true },
    label: () => text("dialogs.close"),
    fits: ({ isConference }) => !isConference && !ovConst.UserInfo.hasInvite,
    run: ({ number }) => void root.$broadcast("removeDialogFromList", [number]),
  });
}
