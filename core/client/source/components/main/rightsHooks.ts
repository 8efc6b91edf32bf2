import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { RightsHook } from "./rootMembers.ts";

/** Callbacks of the units that run when the user's rights arrive. */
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
