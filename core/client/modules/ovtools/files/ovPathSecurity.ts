/**
 * Checks relative paths inside a bundle, with "/" as separator. They come from other users and become paths on this
 * disk.
 */

export const normalizePath = (path: string | undefined): string => (path ?? "").replaceAll("\\", "/");

const forbiddenCharacters = /[\p{Cc}<>:|?*"]/gu;
/** Device names that Windows reserves, with any extension. */
const reservedName = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/**
 * Whether the path is valid on every system and stays inside its folder. The empty path stands for the folder itself.
 */
export function isSafeRelPath(path: string | undefined): boolean {
  const parts = normalizePath(path).split("/");
  if (parts.length === 1 && !parts[0]) return true;
  return parts.every(
    (part) => part !== "" && part.search(forbiddenCharacters) < 0 && !/[. ]$/.test(part) && !reservedName.test(part),
  );
}

/** Makes a local path valid on every system, by replacing forbidden characters with "_". */
export function toSafeRelPath(path: string): string {
  const safePart = (part: string) => {
    const name = part.replace(forbiddenCharacters, "_").replace(/[. ]+$/, "") || "_";
    return reservedName.test(name) ? `_${name}` : name;
  };
  return normalizePath(path).split("/").map(safePart).join("/");
}
