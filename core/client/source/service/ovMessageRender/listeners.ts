import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { offerReactions } from "../../../modules/ovtools/ovRenderer/reactions.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { drawMore } from "./changes.ts";

/**
 * What a drawn message does by itself. One listener serves all, so that moved and redrawn parts need nothing. `hasGrown`
 * gets the frame in which a picture or film of unknown size has taken its room.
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
    // One that was left knows its place by itself.
    const frame =
      target instanceof Element && target.matches(growing) && target.closest('.ov-frame:not([data-away=""])');
    if (frame) hasGrown(frame.id);
  };
  let server = "";
  root.$on("restoreMessage", () => {
    const before = server;
    server = `${ovService.getLocalHostPath()}/`;
    if (before && before !== server) moveFiles(before, server);
  });
  document.addEventListener("load", load, true);
  document.addEventListener("loadedmetadata", load, true);
}

/** Whoever carries his laptop to another office may reach the server there by its other address. */
function moveFiles(from: string, to: string): void {
  for (const name of ["href", "src"]) {
    for (const element of document.querySelectorAll(`.msgWrap [${name}^="${from}"]`)) {
      // It would begin anew. Where it gets no further, the next click finds the address.
      const isBegun = element instanceof HTMLMediaElement && element.currentTime > 0 && !element.ended;
      if (!isBegun) element.setAttribute(name, to + element.getAttribute(name)?.slice(from.length));
    }
  }
}
