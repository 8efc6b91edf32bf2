import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { offerReactions } from "../../../modules/ovtools/ovRenderer/reactions.ts";
import { drawMore } from "./changes.ts";

/**
 * Handles clicks and hovers on messages. The listeners are on the document, so moved and redrawn messages need no
 * handlers of their own. `hasGrown` gets the frame in which a picture or film has loaded whose size wasn't known.
 */
export function listenToMessages(root: RootScope, hasGrown: (frameId: string) => void): void {
  document.addEventListener("pointerover", ({ target }) => {
    const button = (target as Element).closest?.(".emjFirstSelect, .emjPlusWrap");
    if (button) offerReactions(button);
  });
  document.addEventListener("click", ({ target }) => {
    const picture = (target as Element).closest?.(".messageUserName > .ov-avatar");
    const uin = Number(picture?.parentElement?.getAttribute("uin"));
    if (picture && uin > 0) root.userActions.openUserProfile(uin);
    const more = (target as Element).closest?.(".ov-more");
    if (more) drawMore(more, root.getDisplayName);
  });
  const growing = ":is(.chatImage, .ov-video) > img:not([width]), .thumbImage, video.ovPlayer__el";
  const load = ({ target }: Event) => {
    // A frame out of view restores its scroll position by itself.
    const frame =
      target instanceof Element && target.matches(growing) && target.closest('.ov-frame:not([data-away=""])');
    if (frame) hasGrown(frame.id);
  };
  document.addEventListener("load", load, true);
  document.addEventListener("loadedmetadata", load, true);
}
