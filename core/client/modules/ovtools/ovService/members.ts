import { dataMembers } from "./base/data.ts";
import { sessionMembers } from "./base/session.ts";
import { textMembers } from "./base/texts.ts";
import { applyOvServiceModules, type OvService, ovService } from "./ovServices.ts";

/** Fills the object with the members of every project and with those of the modules registered for this one. */
export function servicesController(projectName: string, target = {} as OvService): OvService {
  Object.assign(target, dataMembers, textMembers, sessionMembers);
  applyOvServiceModules(target, projectName);
  return target;
}

servicesController("chat", ovService);
