import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions, inputButtons } from "../../service/contributionPoints.ts";
import { menuEntries } from "../../ui/contributions.ts";
import { openMenu } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

const { RS } = CMD;
/** Who has none of them sends texts alone. */
const rights = {
  conference: [RS.QCommonAllowQuickMessages, RS.QSendImages, RS.QTxtConfSendFiles],
  private: [RS.QCommonAllowQuickMessages, RS.QImagesPrivates, RS.QPrivInsertFiles],
};

/** The paper clip beside the input, as long as a unit has something to send with it. `closed`: the user goes on writing. */
export function addAttachMenu(closed: () => void): void {
  inputButtons.add({
    id: "clipPopupButton",
    group: "left",
    order: 2,
    icon: "paperclip",
    label: () => text("conversation.attach"),
    fits: (dialog) =>
      rights[dialog.isConference ? "conference" : "private"].some((right) => ovService.checkRights(right)) &&
      attachActions.offered(dialog).length > 0,
    run: (dialog, button) => button && openMenu(menuEntries(attachActions, dialog), button, closed),
  });
  attachActions.addEventListener("change", () => inputButtons.changed());
}
