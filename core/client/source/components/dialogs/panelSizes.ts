import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** Settings of the panel, stored for each user. */
export interface PanelSizes {
  /** Heights of earlier versions, only kept for the stored record. */
  conf: number;
  tool: number;
  /** Share of the conferences in the height of both lists, from 0 to 1. */
  confRatio: number;
  open: { conf: boolean; tool: boolean; priv: boolean };
}

const saveDelayMs = 300;

export function defaultSizes(): PanelSizes {
  return { conf: 120, tool: 120, confRatio: 0.5, open: { conf: true, tool: false, priv: true } };
}

/** Copies the stored values into `sizes`. Those that are missing or invalid stay as they are. */
export function readSizes(sizes: PanelSizes, stored: unknown): void {
  const record = ovService.StringToObj(stored ?? "");
  const found = ovService.isObject(record) ? record.sizes : undefined;
  if (!ovService.isObject(found)) return;
  for (const name of ["confRatio", "tool"] as const) if (typeof found[name] === "number") sizes[name] = found[name];
  if (!ovService.isObject(found.open)) return;
  const { conf, tool, priv } = found.open;
  if (conf === false) sizes.open.conf = false;
  if (priv === false) sizes.open.priv = false;
  if (tool === true) sizes.open.tool = true;
}

/** Returns the function that stores the sizes. Several changes within a short time are written at once. */
export function sizesSaver(root: RootScope, sizes: PanelSizes): () => void {
  let isScheduled = false;
  return () => {
    if (isScheduled) return;
    isScheduled = true;
    setTimeout(() => {
      isScheduled = false;
      void root.Storage.COMMON.save("", "", ovConst.storageOpts.DIALOGOPT, JSON.stringify({ sizes }));
    }, saveDelayMs);
  };
}
