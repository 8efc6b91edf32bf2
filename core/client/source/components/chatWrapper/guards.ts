import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** A file dropped beside its aim must not replace the page; one dropped on the conversation is to be sent. */
export function guardDrops(root: RootScope): void {
  const takes = ({ target }: Event) =>
    (target as Element).closest?.(`#${ovConst.containers.center}`) && root.$isAnswered("on_file_drop");
  addEventListener("dragover", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    if (!takes(event)) event.dataTransfer.dropEffect = "none";
  });
  addEventListener("drop", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    if (takes(event)) root.$broadcast("on_file_drop", [event.dataTransfer, event]);
  });
}

/** Nothing of the window's texts is copied by users who may not select them. */
export function guardClipboard(): void {
  for (const action of ["copy", "cut"]) {
    document.addEventListener(action, (event) => {
      if (!ovConst.LoggedIn || ovService.checkRights(CMD.RS.QSecurityAllowChatTextSelect)) return;
      event.preventDefault();
      console.warn("Copying text was disabled by rights set");
    });
  }
}
