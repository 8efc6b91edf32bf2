import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { attachActions, inputButtons } from "../../service/contributionPoints.ts";
import { menuEntries } from "../../ui/contributions.ts";
import { openMenu } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";

const { RS } = CMD;
/** Any one of these rights is enough. Without them the user can only send text. */
const rights = {
  conference: [RS.QCommonAllowQuickMessages, RS.QSendImages, RS.QTxtConfSendFiles],
  private: [RS.QCommonAllowQuickMessages, RS.QImagesPrivates, RS.QPrivInsertFiles],
};

/**
 * Adds the paper clip beside the input, shown while there is something to attach. `closed` is called when its menu
 * closes.
 */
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
