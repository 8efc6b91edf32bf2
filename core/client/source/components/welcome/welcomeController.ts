import "@vaadin/button";
import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { icon } from "../../ui/pieces.ts";
import { registerView } from "../chatWrapper/views.ts";

/** What stands in the middle while no dialog is open: a greeting, and the way to the first one. */
export function welcomeController(root: RootScope): void {
  function openConferences(): void {
    root.$broadcast("setActiveTab", ["channels"]);
    const [first] = root.$broadcast("getChannelsList") ?? [];
    if (first) root.$broadcast("OpenConf", [first.UID]);
  }

  function openPrivates(): void {
    root.$broadcast("setActiveTab", ["privates"]);
    const first = root.$broadcast("getFirstDialog");
    if (first) root.$broadcast("OpenPrivate", [first]);
  }

  registerView(root, "Welcome", {
    show(place) {
      root.$broadcast("unselectAllDialogs");
      const { DisplayName, Nick } = ovConst.UserInfo;
      const isPrivate = root.$broadcast("getDefaultDialogTab") === "privates";
      const button = (sign: string, label: number, isFirst: boolean, run: () => void) =>
        html`<vaadin-button theme=${isFirst ? "primary" : ""} @click=${run}>${icon(sign)} ${ovService.Lang(label)}</vaadin-button>`;
      render(
        html`<div class="ov-welcome">
          <img src="modules/images/logo.svg" alt="" />
          <h1>${ovService.Lang(951, [DisplayName || Nick])}</h1>
          <p>${ovService.Lang(952)}</p>
          <div class="ov-welcome-ways">
            ${button("users", 953, !isPrivate, openConferences)} ${button("comment", 954, isPrivate, openPrivates)}
          </div>
        </div>`,
        place,
      );
    },
  });
}
