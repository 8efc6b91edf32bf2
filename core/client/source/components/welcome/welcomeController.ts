import "@vaadin/button";
import { html, render } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { registerView } from "../../service/views.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { scheduleDraw } from "../../ui/scheduleDraw.ts";
import { type TextKey, text } from "../../ui/texts.ts";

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
    const openButton = (sign: string, label: TextKey, isFirst: boolean, run: () => void): Content =>
      html`<vaadin-button theme=${isFirst ? "primary" : ""} @click=${run}>${icon(sign)} ${text(label)}</vaadin-button>`;
    render(
      html`<div class="ov-welcome">
        <img src="modules/images/logo.svg" alt="" />
        <h1>${text("welcome.title", DisplayName || Nick)}</h1>
        <p>${conference || partner ? text("welcome.chooseDialog") : text("welcome.choosePerson")}</p>
        <div class="ov-welcome-ways">
          ${conference ? openButton("users", "dialogs.conferences", !isPrivate || !partner, () => openConference(conference.UID)) : ""}
          ${partner ? openButton("comment", "welcome.privates", isPrivate || !conference, () => openPrivate(partner)) : ""}
        </div>
        <button type="button" id="openImportant" class="ov-link" @click=${openNotices}>
          ${icon("star-o")} ${text("important")}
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
