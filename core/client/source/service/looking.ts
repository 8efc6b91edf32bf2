/** What the user has before his eyes: only that is read. Dialogs are named as `GetChatTypeID` names them. */
import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "./ovConst.ts";

/** The middle of the window shows the dialog, and no page lies over the conversation. */
export function isInView(root: RootScope, dialog: string): boolean {
  return root.GetChatTypeID() === dialog && root.visibleFrame() === "ChatFrame";
}

/** The user is looking at the dialog: what is said there now needs no notice, and is read. */
export function isLookingAt(root: RootScope, dialog: string): boolean {
  return ovConst.isWindowFocused && isInView(root, dialog);
}
