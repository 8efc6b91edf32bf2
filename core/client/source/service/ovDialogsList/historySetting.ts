import type { DialogType } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";

/** Whether private dialogs, or conferences, are to show what was said before. */
export function isHistoryEnabled(type: DialogType): boolean {
  const { SysEventsLoadHistoryType, LoadHistoryToPrivate, LoadHistoryToConf } = ovConst.ClientSettings;
  return Boolean(Number(SysEventsLoadHistoryType) && Number(type === "UIN" ? LoadHistoryToPrivate : LoadHistoryToConf));
}
