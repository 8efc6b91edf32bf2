import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { offerReactions } from "../../../modules/ovtools/ovRenderer/reactions.ts";

/** What a drawn message does by itself. One listener serves all, so that moved and redrawn parts need nothing. */
export function listenToPointer(root: RootScope): void {
  document.addEventListener("pointerover", ({ target }) => {
    const button = (target as Element).closest?.(".emjFirstSelect, .emjPlusWrap");
    if (button) offerReactions(button);
  });
  document.addEventListener("click", ({ target }) => {
    const picture = (target as Element).closest?.(".messageUserName > .ov-avatar");
    const uin = Number(picture?.parentElement?.getAttribute("uin"));
    if (picture && uin > 0) root.userActions.openUserProfile(uin);
  });
}
