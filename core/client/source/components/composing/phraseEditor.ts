import "@vaadin/button";
import "@vaadin/text-field";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { toolButton } from "../../ui/elements.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

type Phrases = typeof ovConst.UserInfo.Templates;

let typedPhrases: PersistedRecord<Record<string, string>> | undefined;
/**
 * Handler of the open window. All responses go to it, since they don't name their request, and a refused request has
 * none.
 */
let onStoredPhrases: ((stored: Phrases, before: Phrases) => void) | undefined;

/**
 * Edits the nine quick phrases of the user, which the server stores for all their devices. Changes are persisted here
 * until the server has them.
 */
export async function editPhrases(root: RootScope, closed: () => void): Promise<void> {
  typedPhrases ??= new PersistedRecord(root, "Phrases");
  const draft = typedPhrases;
  await draft.load();
  const known = draft.value ?? ovConst.UserInfo.Templates;
  const fields = Array.from({ length: 9 }, (_, index) => {
    const field = document.createElement("vaadin-text-field");
    field.name = String(index + 1);
    field.placeholder = `${text("phrases.phrase")} ${field.name}`;
    field.accessibleName = field.placeholder;
    field.value = known[field.name] ?? "";
    field.addEventListener("input", () => draft.keep(phrases()));
    return field;
  });

  const phrases = () => Object.fromEntries(fields.map(({ name, value }) => [name, value]));

  let isOpen = true;

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    onStoredPhrases = undefined;
    draft.forget();
    dialog.close();
    closed();
  }

  /** The phrases as they were last sent to the server. */
  let sent: Phrases | undefined;
  onStoredPhrases = (stored, before) => {
    const isStored = (name: string, phrase = "") => phrase.trim() === (stored[name] ?? "").trim();
    for (const field of fields) {
      field.readonly = false;
      const { name, value } = field;
      if (sent) {
        field.invalid = !isStored(name, sent[name]);
        field.errorMessage = text("phrases.stored", stored[name] || "–");
      } else if (value === (before[name] ?? "")) {
        // Another device may have changed the phrases since the login. Fields that were not edited here take over its
        // changes.
        field.value = stored[name] ?? "";
      }
    }
    // Stays open if the server has refused or shortened a phrase, or the user has typed since.
    if (sent && fields.every(({ name, value }) => isStored(name, value))) close();
  };

  function save(): void {
    if (!ovConst.LoggedIn) {
      // The next login loads the phrases of the server, which would replace these.
      toast(text("phrases.notNow"), "error");
      return;
    }
    sent = phrases();
    // The window closes when the server has answered. What the user types until then isn't part of a phrase.
    for (const field of fields) field.readonly = true;
    const others = JSON.stringify({ ...sent, Others: "" });
    sendReliably(root, () => {
      root.SendCMDToServer([CMD.cs_update_msgtemplates, ovConst.SessionID, others]);
      // The update has no response. This request does, and the server handles it after the update.
      requestStored(root);
    });
  }

  const dialog = new PageWindow({ id: "quickPhrases", width: 350, leave: close, submit: save });
  dialog.draw({
    title: text("phrases.list"),
    tools: toolButton({ icon: "times", label: text("close"), run: close }),
    body: html`${fields}`,
    buttons: html`<vaadin-button theme="primary" @click=${save}>${text("save")}</vaadin-button>`,
  });
  if (ovConst.LoggedIn) requestStored(root);
}

function requestStored(root: RootScope): void {
  root.SendCMDToServer([
    CMD.cs_get_msgtemplates,
    ovConst.SessionID,
    (stored) => {
      const before = ovConst.UserInfo.Templates;
      ovConst.UserInfo.Templates = stored;
      onStoredPhrases?.(stored, before);
    },
  ]);
}
