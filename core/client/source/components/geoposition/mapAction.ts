import { CMD } from "../../../modules/cmd/cmd.ts";
import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogActions } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

/** Adds the map of a person's positions to the header of their dialog and to their card. */
export function addGeoposition(root: RootScope, getDialog: () => OpenDialog | undefined): void {
  const withPanel = lazyLoad(async () => (await import("./index.ts")).geopositionPanel(root));
  const right = CMD.RS.QAllowViewUserGeoPosition;
  const fits = ({ isConference, number }: OpenDialog) => !isConference && number !== ovConst.VerlaUIN;
  const open = (dialog: OpenDialog) => withPanel((panel) => panel.open(dialog));
  dialogActions.add({
    id: "getGeopositionBtn",
    group: "view",
    order: 1,
    icon: "map-marker",
    right,
    label: () => text("map.locate"),
    fits,
    run: open,
  });
  root.$on("showUserGeoposition", () => {
    const dialog = getDialog();
    if (dialog && fits(dialog) && ovService.checkRights(right)) open(dialog);
  });
}
