import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { text } from "../../ui/texts.ts";
import { type FrameModule, ServiceFrame } from "./serviceFrame.ts";

type Module = Omit<FrameModule, "baseUrl" | "failed"> & { alias: "AliasKanban" | "AliasAdmin" | "AliasForum" };

function serviceView(root: RootScope, { alias, ...module }: Module) {
  const frame = new ServiceFrame(root, {
    ...module,
    baseUrl: () => `${ovService.getLocalHostPath()}/${ovConst.pathAliases[alias] || module.where}/`,
    failed: () => root.$broadcast("shortErrorMsg", [text("service.failed")]),
  });
  let container: HTMLElement | undefined;
  // A lost connection empties the frame, and the next login fills it again.
  root.registerRightsCheck(`setRights_${module.where}`, () => container && frame.show(container));
  const view = {
    show(element: HTMLElement) {
      const isAgain = container !== undefined;
      container = element;
      frame.show(element, isAgain);
    },
    hide() {
      container = undefined;
      frame.hide();
    },
  };
  return { frame, view };
}

export function kanban(root: RootScope): View<"Kanban"> {
  const { frame, view } = serviceView(root, { where: "kanban", alias: "AliasKanban" });
  root.$on("closeKanban", () => frame.loseSession());
  return { ...view, events: { openKanbanUrl: (url) => frame.open(url) } };
}

export function admin(root: RootScope): View<"Admin"> {
  const { frame, view } = serviceView(root, { where: "admin", alias: "AliasAdmin" });
  root.$on("closeAdmin", () => frame.loseSession());
  return view;
}

export function forum(root: RootScope): View<"Forum"> {
  const { forumToken, forumTokenUIN } = ovConst.storageFields;
  // Older clients stored a token for the forum.
  ovService.reconnectToken.drop("forum");
  for (const name of [forumToken, forumTokenUIN]) ovService.storage.remove(name);
  const signals = { watchdog: true, legacySignal: "ovForumLoggedIn" };
  const { frame, view } = serviceView(root, { where: "forum", alias: "AliasForum", ...signals });
  root.$on("closeForum", () => frame.loseSession());
  return { ...view, events: { openForumUrl: (url) => frame.open(url) } };
}
