/** Command-line switches of the client's own update. The start reads them before it has time for the whole vocabulary. */
export const updateSwitches = {
  updateConsoleCMD: "--updateClient",
  afterCopyArg: "--afterCopy",
  normalStart: "--start",
  /** The start before this one could not install the update. */
  notUpdated: "--notUpdated",
} as const;
