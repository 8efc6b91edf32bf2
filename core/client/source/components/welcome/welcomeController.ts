import type { TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
import "@vaadin/button";
import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { registerView } from "../../service/views.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { text } from "../../ui/texts.ts";

/** What stands in the middle while no dialog is open: a greeting, and the way to the first one. */
export function welcomeController(root: RootScope): void {
  let place: HTMLElement | undefined;

  function openConference(uid: number): void {
    root.$broadcast("setActiveTab", ["channels"]);
    root.$broadcast("OpenConf", [uid]);
  }

  function openPrivate(uin: number): void {
    root.$broadcast("setActiveTab", ["privates"]);
    root.$broadcast("OpenPrivate", [uin]);
  }

  const openNotices = () => void root.$broadcast("setChatViewAndTools", [{ frame: "Important" }]);

  const draw = scheduleDraw(() => {
    if (!place) return;
    const { DisplayName, Nick } = ovConst.UserInfo;
    const [conference] = root.$broadcast("getChannelsList") ?? [];
    const partner = root.$broadcast("getFirstDialog");
    const isPrivate = root.$broadcast("getDefaultDialogTab") === "privates";
    const way = (sign: string, label: TextNumber, isFirst: boolean, run: () => void): Content =>
      html`<vaadin-button theme=${isFirst ? "primary" : ""} @click=${run}>${icon(sign)} ${ovService.Lang(label)}</vaadin-button>`;
    render(
      html`<div class="ov-welcome">
        <img src="modules/images/logo.svg" alt="" />
        <h1>${ovService.Lang(951, [DisplayName || Nick])}</h1>
        <p>${conference || partner ? ovService.Lang(952) : text("welcome.choosePerson")}</p>
        <div class="ov-welcome-ways">
          ${conference ? way("users", 953, !isPrivate || !partner, () => openConference(conference.UID)) : ""}
          ${partner ? way("comment", 954, isPrivate || !conference, () => openPrivate(partner)) : ""}
        </div>
        <button type="button" id="openImportant" class="ov-link" @click=${openNotices}>
          ${icon("star-o")} ${ovService.Lang(719)}
        </button>
      </div>`,
      place,
    );
  });

  registerView(root, "Welcome", {
    show(element) {
      root.$broadcast("unselectAllDialogs");
      place = element;
      draw();
    },
    hide() {
      place = undefined;
    },
  });
  // The dialogs come after the greeting.
  root.$on("addOrUpdateConfDialogs", draw);
  root.$on("removeConfFromDialogs", draw);
  root.$on("addOrUpdatePrivateDialog", draw);
  root.$on("removePrivateFromDialogs", draw);
}
