/** The page's one script. */
import "./modules/ovtools/ovService/viewMembers.ts";
import { bootReached } from "./modules/ovtools/other/bootProgress.ts";
import { ovComponents } from "./modules/ovtools/other/ovComponents.ts";
import { ovService } from "./modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./source/service/ovConst.ts";
import { startUnits } from "./source/units.ts";

// For the scripts that the host runs inside the page, and for whoever looks into it with the developer tools.
Object.assign(globalThis, { ovComponents, ovConst, ovService });

startUnits();
bootReached("units");
