/**
 * Command-line switches of the client's updater. A module of its own, because loading all of `CMD` would delay the
 * start.
 */
export const updateSwitches = {
  updateConsoleCMD: "--updateClient",
  afterCopyArg: "--afterCopy",
  /** The version that the update replaces, as "--replaces=2026.11.15". */
  replaces: "--replaces",
  normalStart: "--start",
  /** Set if the previous start did not install a newer client. */
  notUpdated: "--notUpdated",
} as const;
