import { html, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { icon } from "../../ui/elements.ts";
import { type MenuEntry, openMenu } from "../../ui/overlays.ts";
import { personPicture } from "../../ui/person.ts";

const { online, away, dnd } = ovConst.states;

/**
 * Draws the user's name and presence at the head of the left column. A click opens the menu that changes the presence.
 */
export function drawOwnProfile(root: RootScope): TemplateResult {
  const { UIN, Nick, DisplayName, onlineState } = ovConst.UserInfo;
  const name = DisplayName || Nick;
  return html`<button
    type="button"
    id="ownHead"
    aria-haspopup="menu"
    @click=${(event: Event) => openMenu(entries(root), event.currentTarget as Element)}
  >
    ${personPicture(UIN, name, onlineState)}
    <span class="ov-item-text">
      <b class="ov-cut">${name}</b>
      <span class="ov-item-line">${ovService.getMyStatusTxt()}</span>
    </span>
    ${icon("angle-down")}
  </button>`;
}

function entries(root: RootScope): MenuEntry[] {
  const { onlineState } = ovConst.UserInfo;
  return [online, away, dnd].map((state) => ({
    label: ovService.getMyStatusTxt(state) ?? "",
    icon: `${state === onlineState ? "check-circle" : "circle"} ${ovService.getColorForStatus(state)}`,
    run: () => setPresence(root, state),
  }));
}

function setPresence(root: RootScope, chosen: number): void {
  let state = chosen;
  sendReliably(root, () => {
    root.SendCMDToServer([CMD.cs_set_state, ovConst.SessionID, state]);
    root.$broadcast("changeOwnState", [state]);
    // After a reconnect, users who were away are online, as after each login.
    if (chosen === away) state = online;
  });
}
