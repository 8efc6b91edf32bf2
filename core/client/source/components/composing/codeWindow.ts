import "@vaadin/button";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { codeDraftKey, type Drafts } from "../../service/outbox/drafts.ts";
import { toolButton } from "../../ui/elements.ts";
import { isUserInitiated } from "../../ui/keyboardFocus.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

/** Sent with the code. Other clients may use it for syntax highlighting. */
const language = "JavaScript";

/** Opens the window that sends a code snippet. Unsent code is restored the next time. */
export async function openCodeEditor(
  root: RootScope,
  { id }: OpenDialog,
  drafts: Drafts,
  closed: () => void,
): Promise<void> {
  const draft = codeDraftKey(id);
  await drafts.whenLoaded(draft);
  // The user may have gone on to another dialog meanwhile.
  if (root.GetChatTypeID() !== id) return;
  const area = document.createElement("textarea");
  area.className = "ov-code-input";
  area.spellcheck = false;
  area.setAttribute("aria-label", text("code.title"));
  area.value = drafts.text(draft);
  area.addEventListener("input", () => drafts.setText(draft, area.value));
  area.addEventListener("paste", (event) => {
    const pasted = event.clipboardData?.getData("text/plain");
    if (!pasted) return;
    event.preventDefault();
    ovService.insertAtCursor(area, withoutIndent(pasted));
  });

  const closing = new AbortController();
  const { signal } = closing;
  // After a click on a notification, the other dialog would seem to be the recipient. The code stays in the drafts.
  const leave = () => {
    if (root.GetChatTypeID() === id || !isUserInitiated()) return;
    // What the user types next is for that dialog.
    area.blur();
    close();
  };
  root.$on("fillChatFrame", leave, { signal });

  function close(): void {
    closing.abort();
    dialog.close();
    closed();
  }

  function send(): void {
    // The first line keeps its indentation.
    const code = area.value.replace(/^\s*\n/, "").trimEnd();
    if (code) {
      // In this order, both changes are written to the disk at once.
      drafts.setText(draft, "");
      void root.sendMessage(id, {
        Msg: JSON.stringify({ Msg: code, Lang: language }),
        MsgType: CMD.msgType.SOURCE_CODE,
      });
      root.$broadcast("showNewest", [id]);
    }
    close();
  }

  const dialog = new PageWindow({ id: "codeSnippet", width: innerWidth * 0.75, leave: close });
  dialog.draw({
    title: text("code.snippet"),
    tools: toolButton({ icon: "times", label: text("close"), run: close }),
    body: html`${area}`,
    buttons: html`<vaadin-button theme="primary" @click=${send}>${text("send")}</vaadin-button>`,
  });
}

/** Removes the common indentation of copied code. */
function withoutIndent(code: string): string {
  const lines = code.replaceAll("\r\n", "\n").split("\n");
  const indent = lines.reduce((least, line) => (line.trim() ? Math.min(least, line.search(/\S/)) : least), Infinity);
  return lines.map((line) => (line.trim() ? line.slice(indent) : "")).join("\n");
}
