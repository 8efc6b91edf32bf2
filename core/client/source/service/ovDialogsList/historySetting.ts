import type { DialogType } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";

/** Whether the user wants to see earlier messages in private dialogs, or in conferences. */
export function isHistoryEnabled(type: DialogType): boolean {
  const { SysEventsLoadHistoryType, LoadHistoryToPrivate, LoadHistoryToConf } = ovConst.ClientSettings;
  return Boolean(Number(SysEventsLoadHistoryType) && Number(type === "UIN" ? LoadHistoryToPrivate : LoadHistoryToConf));
}
