import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { selectedText } from "../../ui/selectedText.ts";
import { text } from "../../ui/texts.ts";

/** Data type that marks drags from the page itself. */
const ownDrag = "application/x-orvane-page";

/**
 * Keeps a dropped file or link from replacing the page. Files dropped on the conversation are sent, and text goes into
 * text fields. Other drop targets have to prevent the default action of the event.
 */
export function guardDrops(root: RootScope): void {
  const isFile = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files") === true;
  // The browser also offers pictures of the conversation as files. A slip of the mouse would send them to everyone
  // there.
  addEventListener("dragstart", ({ dataTransfer }) => dataTransfer?.setData(ownDrag, "1"));
  const acceptsFile = ({ target, dataTransfer }: DragEvent) =>
    !dataTransfer?.types.includes(ownDrag) &&
    (target as Element).closest?.("#ChatFrame") &&
    root.$isAnswered("on_file_drop");
  // Some drags contain only an address, such as a file on a network drive. Text fields can't use it, and the browser
  // would open a window.
  const hasText = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.some((type) => /^text\/(plain|html)$/.test(type));
  const isAccepted = (event: DragEvent) =>
    event.defaultPrevented || ((event.target as Element).matches?.("input, textarea") && hasText(event));

  const guard = (event: DragEvent): void => {
    if (!event.dataTransfer || (!isFile(event) && isAccepted(event))) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = isFile(event) && acceptsFile(event) ? "copy" : "none";
  };
  // A drop at the edge of an element may follow its `dragenter` event without any `dragover`.
  addEventListener("dragenter", guard);
  addEventListener("dragover", guard);
  addEventListener("drop", (event) => {
    if (!event.dataTransfer || (!isFile(event) && isAccepted(event))) return;
    event.preventDefault();
    if (isFile(event) && acceptsFile(event)) root.$broadcast("on_file_drop", [event.dataTransfer, event]);
  });
}

/** Prevents copying text if the user has no right to select it, and pasting with the middle button beside a field. */
export function guardClipboard(): void {
  for (const action of ["copy", "cut"] as const) {
    document.addEventListener(action, (event) => {
      if (!ovConst.LoggedIn || ovService.checkRights(CMD.RS.QSecurityAllowChatTextSelect)) {
        copyPlainText(event);
        return;
      }
      event.preventDefault();
      console.warn("Copying text was disabled by rights set");
    });
  }
  // On Linux, the middle button pastes what is selected in any program, such as a password, into the focused field.
  addEventListener("mouseup", (event) => {
    if (event.button === 1 && !(event.target as Element).matches?.("input, textarea")) event.preventDefault();
  });
}

/**
 * Tells the user why their keys have no effect. The shell withholds them if the window came to the front by itself
 * while the user was writing in another program.
 */
export function explainIgnoredKeys(): void {
  addEventListener("keysheld", () => toast(text("keys.held")));
}

/**
 * Copies only the plain text in the dark theme: its light letters would be unreadable in an email with a white
 * background.
 */
function copyPlainText(event: ClipboardEvent): void {
  const isField = (event.target as Element).matches?.("input, textarea");
  const text = !isField && document.body.matches(".dark") && selectedText();
  if (!text) return;
  event.clipboardData?.setData("text/plain", text);
  event.preventDefault();
}
