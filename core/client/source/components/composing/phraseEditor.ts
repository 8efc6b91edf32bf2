import "@vaadin/button";
import "@vaadin/text-field";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { toolButton } from "../../ui/pieces.ts";
import { text, words } from "../../ui/texts.ts";

/** The nine phrases of the user, which the server keeps for all his devices. */
export function editPhrases(root: RootScope, closed: () => void): void {
  const fields = Array.from({ length: 9 }, (_, index) => {
    const field = document.createElement("vaadin-text-field");
    field.name = String(index + 1);
    field.placeholder = `${ovService.Lang(619)} ${field.name}`;
    field.accessibleName = field.placeholder;
    field.value = ovConst.UserInfo.Templates[field.name] ?? "";
    return field;
  });

  function close(): void {
    dialog.close();
    closed();
  }

  function save(): void {
    if (!ovConst.LoggedIn) {
      // The server's phrases come with the next login, in the place of these.
      toast(text("phrases.notNow"), "error");
      return;
    }
    const phrases = Object.fromEntries(fields.map(({ name, value }) => [name, value]));
    ovConst.UserInfo.Templates = phrases;
    const stored = JSON.stringify({ ...phrases, Others: "" });
    root.SendCMDToServer([CMD.cs_update_msgtemplates, ovConst.SessionID, stored]);
    close();
  }

  const dialog = new PageWindow({ id: "quickPhrases", width: 350, leave: close, submit: save });
  dialog.draw({
    title: ovService.Lang(656),
    tools: toolButton({ icon: "times", label: words.close, run: close }),
    body: html`${fields}`,
    buttons: html`<vaadin-button theme="primary" @click=${save}>${ovService.Lang(77)}</vaadin-button>`,
  });
}
