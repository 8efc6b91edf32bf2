import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { RightsHook } from "./rootMembers.ts";

/** What each unit does when the user's rights arrive. */
export function rightsHooks(): Pick<RootScope, "registerRightsCheck" | "checkAbilityByRights"> {
  const hooks = new Map<string, RightsHook>();
  return {
    registerRightsCheck: (name, hook) => void hooks.set(name, hook),
    checkAbilityByRights(name) {
      const chosen = name === undefined ? [...hooks.values()] : [hooks.get(name)];
      for (const hook of chosen) {
        if (hook) hook();
        else console.error(`Was't set rights check for the "${name}"`);
      }
    },
  };
}

/** The tool on the right side; there is one at a time. */
export function toolInView(root: RootScope): Pick<RootScope, "setTool" | "getTool" | "hidePrevTool"> {
  let current: string | null = null;
  const hidePrevTool = () => {
    // Every tool answers an event of this form.
    if (current) root.$broadcast(`hide${current}` as "hideChatWrapper");
  };
  return {
    setTool(name) {
      if (name === current) return;
      hidePrevTool();
      current = name;
    },
    getTool: () => current,
    hidePrevTool,
  };
}
