/**
 * The page's utility object. It is assembled once, from the members that every project has and from the modules that
 * are registered for the project; a later module replaces a member of the same name. Members therefore reach each other
 * through the finished object, at the time of the call.
 *
 * members.ts puts everything together and must be the page's first import; a test of a part that calls the object
 * imports it too.
 */

/** Every member of the object. Each file adds its own with `declare module`, from the type of what it registers. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the modules
export interface OvService {}

export const ovService = {} as OvService;

/** Makes a module's members. The target is the object under assembly itself, not a copy. */
type ServiceFactory = (target: OvService, projectName: string) => object | undefined;

interface ServiceModule {
  name: string;
  factory: ServiceFactory;
  /** The projects that get the module; without any, every project does. */
  project: string | string[];
}

const registry = {
  shared: [] as ServiceModule[],
  projects: new Map<string, ServiceModule[]>(),
  modules: new Map<string, ServiceModule>(),
};

/** Registers a module under a name of its own; the first one of a name stays, and is what a second try gets. One that
 * comes after the object was put together joins it at once. */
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

/** Copies the members of the shared modules, then those of the project's own, over the target's. */
export function applyOvServiceModules(target: OvService, projectName: string): void {
  for (const module of [...registry.shared, ...(registry.projects.get(projectName) ?? [])]) {
    Object.assign(target, module.factory(target, projectName));
  }
  assembled.set(target, projectName);
}
