import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { markedText } from "../../ui/highlightedText.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

/** Marks what is dragged from the page itself. */
const ownDrag = "application/x-orvane-page";

/**
 * A file or link dropped beside its aim must not replace the page. Files dropped on the conversation are to be sent, text
 * goes into fields, and views that take more say so themselves.
 */
export function guardDrops(root: RootScope): void {
  const isFile = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files") === true;
  // A picture of the conversation comes as a file, too: each slip of the mouse on it would send it to everybody there.
  addEventListener("dragstart", ({ dataTransfer }) => dataTransfer?.setData(ownDrag, "1"));
  const takesFile = ({ target, dataTransfer }: DragEvent) =>
    !dataTransfer?.types.includes(ownDrag) &&
    (target as Element).closest?.("#ChatFrame") &&
    root.$isAnswered("on_file_drop");
  // Of a mere address, such as a file in a folder of the network, a field makes nothing, and the browser a window.
  const hasText = ({ dataTransfer }: DragEvent) =>
    dataTransfer?.types.some((type) => /^text\/(plain|html)$/.test(type));
  const isTaken = (event: DragEvent) =>
    event.defaultPrevented || ((event.target as Element).matches?.("input, textarea") && hasText(event));

  const guard = (event: DragEvent): void => {
    if (!event.dataTransfer || (!isFile(event) && isTaken(event))) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = isFile(event) && takesFile(event) ? "copy" : "none";
  };
  // Whoever lets go at the edge of a message has only entered it.
  addEventListener("dragenter", guard);
  addEventListener("dragover", guard);
  addEventListener("drop", (event) => {
    if (!event.dataTransfer || (!isFile(event) && isTaken(event))) return;
    event.preventDefault();
    if (isFile(event) && takesFile(event)) root.$broadcast("on_file_drop", [event.dataTransfer, event]);
  });
}

/** Nothing of the window's texts is copied by users who may not select them. */
export function guardClipboard(): void {
  for (const action of ["copy", "cut"] as const) {
    document.addEventListener(action, (event) => {
      if (!ovConst.LoggedIn || ovService.checkRights(CMD.RS.QSecurityAllowChatTextSelect)) {
        leaveColours(event);
        return;
      }
      event.preventDefault();
      console.warn("Copying text was disabled by rights set");
    });
  }
}

/** The shell keeps the keys from a window that has come forward by itself while its user writes in another program. */
export function explainIgnoredKeys(): void {
  addEventListener("keysheld", () => toast(text("keys.held")));
}

/** On the white of a mail nobody could read the letters of the dark theme: only the text is copied there. */
function leaveColours(event: ClipboardEvent): void {
  const isField = (event.target as Element).matches?.("input, textarea");
  const text = !isField && document.body.matches(".dark") && markedText();
  if (!text) return;
  event.clipboardData?.setData("text/plain", text);
  event.preventDefault();
}
