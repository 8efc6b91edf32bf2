/**
 * The page's utility object. It is assembled once, from the members that every project has and from the modules that
 * are registered for the project; a later module replaces a member of the same name. Members therefore reach each other
 * through the finished object, at the time of the call.
 */

/** Every member of the object. Each file adds its own with `declare module`, from the type of what it registers. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the modules
export interface OvService {}

export const ovService = {} as OvService;
