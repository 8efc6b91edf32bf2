import { ovConst } from "../../../source/service/ovConst.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService extends AppLinkMembers {}
}
type AppLinkMembers = typeof appLinkMembers;

type Id = number | string | null | undefined;

/** A link into the server's task board: to a project, one of its tasks, or a comment on that task. */
function createKanbanLink(project: Id, task?: Id, comment?: Id): string {
  const toTask = task ? `&task=${task}${comment ? `&comment=${comment}` : ""}` : "";
  return `${ovService.getLocalHostPath()}/${ovConst.pathAliases.AliasKanban}/#project=${project}${toTask}`;
}

const appLinkMembers = { createKanbanLink };

registerOvServiceModule("ovServiceAppLinks", () => appLinkMembers);
