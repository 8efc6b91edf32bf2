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

/** Shown while no dialog is open: a greeting, and buttons that open a first dialog. */
export function welcomeController(root: RootScope): void {
  let container: HTMLElement | undefined;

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
    if (!container) return;
    const { DisplayName, Nick } = ovConst.UserInfo;
    const [conference] = root.$broadcast("getChannelsList") ?? [];
    const partner = root.$broadcast("getFirstDialog");
    const isPrivate = root.$broadcast("getDefaultDialogTab") === "privates";
    const openButton = (sign: string, label: TextNumber, isFirst: boolean, run: () => void): Content =>
      html`<vaadin-button theme=${isFirst ? "primary" : ""} @click=${run}>${icon(sign)} ${ovService.Lang(label)}</vaadin-button>`;
    render(
      html`<div class="ov-welcome">
        <img src="modules/images/logo.svg" alt="" />
        <h1>${ovService.Lang(951, [DisplayName || Nick])}</h1>
        <p>${conference || partner ? ovService.Lang(952) : text("welcome.choosePerson")}</p>
        <div class="ov-welcome-ways">
          ${conference ? openButton("users", 953, !isPrivate || !partner, () => openConference(conference.UID)) : ""}
          ${partner ? openButton("comment", 954, isPrivate || !conference, () => openPrivate(partner)) : ""}
        </div>
        <button type="button" id="openImportant" class="ov-link" @click=${openNotices}>
          ${icon("star-o")} ${ovService.Lang(719)}
        </button>
      </div>`,
      container,
    );
  });

  registerView(root, "Welcome", {
    show(element) {
      root.$broadcast("unselectAllDialogs");
      container = element;
      draw();
    },
    hide() {
      container = undefined;
    },
  });
  // The dialogs are loaded after the greeting has been drawn.
  root.$on("addOrUpdateConfDialogs", draw);
  root.$on("removeConfFromDialogs", draw);
  root.$on("addOrUpdatePrivateDialog", draw);
  root.$on("removePrivateFromDialogs", draw);
}
