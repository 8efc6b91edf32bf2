import "@vaadin/button";
import "@vaadin/text-field";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { toolButton } from "../../ui/elements.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text, words } from "../../ui/texts.ts";

type Phrases = typeof ovConst.UserInfo.Templates;

let typed: PersistedRecord<Record<string, string>> | undefined;
/** For the open window. An answer doesn't name its question, and one that was refused has none: so all go this way. */
let takeStored: ((stored: Phrases, before: Phrases) => void) | undefined;

/** The nine phrases of the user, which the server keeps for all his devices. Until it has them, they stay here. */
export async function editPhrases(root: RootScope, closed: () => void): Promise<void> {
  typed ??= new PersistedRecord(root, "Phrases");
  const kept = typed;
  await kept.load();
  const known = kept.value ?? ovConst.UserInfo.Templates;
  const fields = Array.from({ length: 9 }, (_, index) => {
    const field = document.createElement("vaadin-text-field");
    field.name = String(index + 1);
    field.placeholder = `${ovService.Lang(619)} ${field.name}`;
    field.accessibleName = field.placeholder;
    field.value = known[field.name] ?? "";
    field.addEventListener("input", () => kept.keep(phrases()));
    return field;
  });

  const phrases = () => Object.fromEntries(fields.map(({ name, value }) => [name, value]));

  let isOpen = true;

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    takeStored = undefined;
    kept.forget();
    dialog.close();
    closed();
  }

  /** As they were saved last. */
  let sent: Phrases | undefined;
  takeStored = (stored, before) => {
    const isStored = (name: string, phrase = "") => phrase.trim() === (stored[name] ?? "").trim();
    for (const field of fields) {
      const { name, value } = field;
      if (sent) {
        field.invalid = !isStored(name, sent[name]);
        field.errorMessage = text("phrases.stored", stored[name] || "–");
      } else if (value === (before[name] ?? "")) {
        // Another device may have changed them since the login: what is not touched here is to stay as it is there.
        field.value = stored[name] ?? "";
      }
    }
    // What the server has refused or shortened, or was typed since, is still to be saved.
    if (sent && fields.every(({ name, value }) => isStored(name, value))) close();
  };

  function save(): void {
    if (!ovConst.LoggedIn) {
      // The server's phrases come with the next login, in the place of these.
      toast(text("phrases.notNow"), "error");
      return;
    }
    sent = phrases();
    const others = JSON.stringify({ ...sent, Others: "" });
    sendReliably(root, () => {
      root.SendCMDToServer([CMD.cs_update_msgtemplates, ovConst.SessionID, others]);
      // That has no answer, but this has, and comes after it.
      askStored(root);
    });
  }

  const dialog = new PageWindow({ id: "quickPhrases", width: 350, leave: close, submit: save });
  dialog.draw({
    title: ovService.Lang(656),
    tools: toolButton({ icon: "times", label: words.close, run: close }),
    body: html`${fields}`,
    buttons: html`<vaadin-button theme="primary" @click=${save}>${ovService.Lang(77)}</vaadin-button>`,
  });
  if (ovConst.LoggedIn) askStored(root);
}

function askStored(root: RootScope): void {
  root.SendCMDToServer([
    CMD.cs_get_msgtemplates,
    ovConst.SessionID,
    (stored) => {
      const before = ovConst.UserInfo.Templates;
      ovConst.UserInfo.Templates = stored;
      takeStored?.(stored, before);
    },
  ]);
}
