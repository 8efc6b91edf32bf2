/** Command-line switches of the client's own update. The start reads them before it has time for the whole vocabulary. */
export const updateSwitches = {
  updateConsoleCMD: "--updateClient",
  afterCopyArg: "--afterCopy",
  /** Names the version that the update replaces, as "--replaces=2026.11.15". */
  replaces: "--replaces",
  normalStart: "--start",
  /** The start before this one has brought no newer client. */
  notUpdated: "--notUpdated",
} as const;
