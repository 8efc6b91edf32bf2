/** Paths inside a bundle of files, with "/" between their parts. They come from others and lead to somebody's disk. */

export const normalizePath = (path: string | undefined): string => (path ?? "").replaceAll("\\", "/");

const forbidden = /[\p{Cc}<>:|?*"]/gu;
/** Names that Windows keeps for its devices, whatever ending they have. */
const device = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** Whether a path can be made inside a folder of any system, and stays there. The empty path is the folder itself. */
export function isSafeRelPath(path: string | undefined): boolean {
  const parts = normalizePath(path).split("/");
  if (parts.length === 1 && !parts[0]) return true;
  return parts.every((part) => part !== "" && part.search(forbidden) < 0 && !/[. ]$/.test(part) && !device.test(part));
}

/** A path of this computer as it can be made everywhere: what is forbidden elsewhere becomes "_". */
export function toSafeRelPath(path: string): string {
  const safePart = (part: string) => {
    const name = part.replace(forbidden, "_").replace(/[. ]+$/, "") || "_";
    return device.test(name) ? `_${name}` : name;
  };
  return normalizePath(path).split("/").map(safePart).join("/");
}
