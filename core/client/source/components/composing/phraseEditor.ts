import "@vaadin/button";
import "@vaadin/text-field";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { KeptText } from "../../service/keptText.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { toolButton } from "../../ui/pieces.ts";
import { text, words } from "../../ui/texts.ts";

let typed: KeptText | undefined;

/** The nine phrases of the user, which the server keeps for all his devices. Until it has them, they stay here. */
export async function editPhrases(root: RootScope, closed: () => void): Promise<void> {
  typed ??= new KeptText(root, "Phrases");
  const kept = typed;
  await kept.load();
  const known = kept.text ? (JSON.parse(kept.text) as Record<string, string>) : ovConst.UserInfo.Templates;
  const fields = Array.from({ length: 9 }, (_, index) => {
    const field = document.createElement("vaadin-text-field");
    field.name = String(index + 1);
    field.placeholder = `${ovService.Lang(619)} ${field.name}`;
    field.accessibleName = field.placeholder;
    field.value = known[field.name] ?? "";
    field.addEventListener("input", () => kept.keep(JSON.stringify(phrases())));
    return field;
  });

  const phrases = () => Object.fromEntries(fields.map(({ name, value }) => [name, value]));

  let isOpen = true;

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    kept.keep("");
    dialog.close();
    closed();
  }

  /** Another device may have changed them since the login: what is not touched here is to stay as it is there. */
  function refresh(): void {
    const before = ovConst.UserInfo.Templates;
    root.SendCMDToServer([
      CMD.cs_get_msgtemplates,
      ovConst.SessionID,
      (stored) => {
        ovConst.UserInfo.Templates = stored;
        for (const field of fields) {
          if (field.value === (before[field.name] ?? "")) field.value = stored[field.name] ?? "";
        }
      },
    ]);
  }

  function save(): void {
    if (!ovConst.LoggedIn) {
      // The server's phrases come with the next login, in the place of these.
      toast(text("phrases.notNow"), "error");
      return;
    }
    const { SessionID } = ovConst;
    const sent = phrases();
    root.SendCMDToServer([CMD.cs_update_msgtemplates, SessionID, JSON.stringify({ ...sent, Others: "" })]);
    // That has no answer, but this has, and comes after it.
    root.SendCMDToServer([
      CMD.cs_get_msgtemplates,
      SessionID,
      (stored) => {
        ovConst.UserInfo.Templates = stored;
        const isStored = (name: string, phrase = "") => phrase.trim() === (stored[name] ?? "").trim();
        for (const field of fields) {
          field.invalid = !isStored(field.name, sent[field.name]);
          field.errorMessage = text("phrases.stored", stored[field.name] || "–");
        }
        // What the server has refused or shortened, or was typed since, is still to be saved.
        if (fields.every(({ name, value }) => isStored(name, value))) close();
      },
    ]);
  }

  const dialog = new PageWindow({ id: "quickPhrases", width: 350, leave: close, submit: save });
  dialog.draw({
    title: ovService.Lang(656),
    tools: toolButton({ icon: "times", label: words.close, run: close }),
    body: html`${fields}`,
    buttons: html`<vaadin-button theme="primary" @click=${save}>${ovService.Lang(77)}</vaadin-button>`,
  });
  if (ovConst.LoggedIn) refresh();
}
