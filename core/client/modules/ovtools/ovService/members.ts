import "./hotkeyManager.ts";
import "./ovServiceAppLinks.ts";
import "./mediaTools.ts";
import "./ovServiceCommonApps.ts";
import "./ovServiceReconnectToken.ts";
import "./pickerLocale.ts";
import "./ovServiceStatusTools.ts";
import "./ovServiceChatTools.ts";
import { addressMembers } from "./base/addresses.ts";
import { dataMembers } from "./base/data.ts";
import { dateMembers } from "./base/dates.ts";
import { forwardMembers } from "./base/forward.ts";
import { markupMembers } from "./base/markup.ts";
import { pageMembers } from "./base/page.ts";
import { sessionMembers } from "./base/session.ts";
import { textMembers } from "./base/texts.ts";
import { applyOvServiceModules, type OvService, ovService } from "./ovServices.ts";
import { linkMembers } from "./ovUrlLinkify.ts";

const baseMembers = {
  ...dataMembers,
  ...textMembers,
  ...dateMembers,
  ...sessionMembers,
  ...addressMembers,
  ...markupMembers,
  ...forwardMembers,
  ...linkMembers,
  ...pageMembers,
};

/** Adds the members that all projects share, and those of the modules registered for this project. */
function servicesController(projectName: string, target = {} as OvService): OvService {
  Object.assign(target, baseMembers);
  applyOvServiceModules(target, projectName);
  return target;
}

servicesController("chat", ovService);
