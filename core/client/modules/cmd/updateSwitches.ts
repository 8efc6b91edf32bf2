/** Command-line switches of the client's own update. The start reads them before it has time for the whole vocabulary. */
export const updateSwitches = {
  updateConsoleCMD: "--updateClient",
  afterCopyArg: "--afterCopy",
  normalStart: "--start",
} as const;
