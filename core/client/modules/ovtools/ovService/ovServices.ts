/**
 * The page's utility object `ovService`. It is assembled once, from the members that all projects share and the modules
 * registered for this project. Later modules replace members of the same name, so members call each other through
 * `ovService` and not directly.
 *
 * members.ts assembles the object and must be the first import of the page, and of tests that use the object.
 */

/** All members of the object. Each file adds its own with `declare module`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the modules
export interface OvService {}

export const ovService = {} as OvService;

/** Creates the members of a module. `target` is the object that is being assembled, not a copy. */
type ServiceFactory = (target: OvService, projectName: string) => object | undefined;

interface ServiceModule {
  name: string;
  factory: ServiceFactory;
  /** The projects that use the module. If empty, all projects do. */
  project: string | string[];
}

const registry = {
  shared: [] as ServiceModule[],
  projects: new Map<string, ServiceModule[]>(),
  modules: new Map<string, ServiceModule>(),
};

/**
 * Registers a module under a unique name. If the name is already taken, returns the earlier module. A module that is
 * registered after the object has been assembled is added to it immediately.
 */
export function registerOvServiceModule(
  name: string,
  factory: ServiceFactory,
  options: { project?: string | string[] } = {},
): ServiceModule | null {
  if (!name || typeof factory !== "function") return null;
  const known = registry.modules.get(name);
  if (known) return known;
  const module: ServiceModule = { name, factory, project: options.project || "" };
  registry.modules.set(name, module);
  const projects = [module.project].flat().filter((project) => project !== "");
  if (projects.length === 0) registry.shared.push(module);
  for (const project of projects) {
    const list = registry.projects.get(project);
    if (list) list.push(module);
    else registry.projects.set(project, [module]);
  }
  for (const [target, project] of assembled) {
    if (!projects.length || projects.includes(project)) Object.assign(target, factory(target, project));
  }
  return module;
}

const assembled = new Map<OvService, string>();

/** Adds the members of the shared modules, then those of the project's own modules. */
export function applyOvServiceModules(target: OvService, projectName: string): void {
  for (const module of [...registry.shared, ...(registry.projects.get(projectName) ?? [])]) {
    Object.assign(target, module.factory(target, projectName));
  }
  assembled.set(target, projectName);
}
