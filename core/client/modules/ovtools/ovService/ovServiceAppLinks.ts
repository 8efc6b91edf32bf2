import { ovConst } from "../../../source/service/ovConst.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService extends AppLinkMembers {}
}
type AppLinkMembers = typeof appLinkMembers;

type Id = number | string | null | undefined;

/** Returns the address of a project, task or comment in the server's task board. */
function createKanbanLink(project: Id, task?: Id, comment?: Id): string {
  const toTask = task ? `&task=${task}${comment ? `&comment=${comment}` : ""}` : "";
  return `${ovService.getLocalHostPath()}/${ovConst.pathAliases.AliasKanban}/#project=${project}${toTask}`;
}

const appLinkMembers = { createKanbanLink };

registerOvServiceModule("ovServiceAppLinks", () => appLinkMembers);
