/** The page's first script: it ends with the login screen, and brings the others. */
import "./firstTexts.ts";
import "./modules/ovtools/ovService/members.ts";
import { bootReached } from "./modules/ovtools/other/bootProgress.ts";
import { ovComponents } from "./modules/ovtools/other/ovComponents.ts";
import { ovService } from "./modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./source/service/ovConst.ts";
import "./source/ui/doubleClicks.ts";
import { startUnits } from "./source/units.ts";

// For whoever looks into the page with the developer tools.
Object.assign(globalThis, { ovComponents, ovConst, ovService });

startUnits();
bootReached("units");
