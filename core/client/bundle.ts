/** The page's first script. It contains everything up to the login screen, and loads the other scripts. */
import "./firstTexts.ts";
import "./modules/ovtools/ovService/members.ts";
import { bootReached } from "./modules/ovtools/other/bootProgress.ts";
import { ovComponents } from "./modules/ovtools/other/ovComponents.ts";
import { ovService } from "./modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "./source/service/ovConst.ts";
import "./source/ui/doubleClicks.ts";
import { startUnits } from "./source/units.ts";

// For use in the developer tools.
Object.assign(globalThis, { ovComponents, ovConst, ovService });

startUnits();
bootReached("units");
