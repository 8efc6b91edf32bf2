import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";

/** What is kept of the panel's look for each user. */
export interface PanelSizes {
  /** Heights of earlier versions; carried along. */
  conf: number;
  tool: number;
  /** Share of the conferences in the height of both lists. */
  confRatio: number;
  open: { conf: boolean; tool: boolean; priv: boolean };
}

const saveDelay = 300;

export function defaultSizes(): PanelSizes {
  return { conf: 120, tool: 120, confRatio: 0.5, open: { conf: true, tool: false, priv: true } };
}

/** Brings what is stored into the sizes; what is missing or unreadable there keeps its value. */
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

/** Keeps the sizes; what changes within a moment is written once. */
export function sizesSaver(root: RootScope, sizes: PanelSizes): () => void {
  let waiting = false;
  return () => {
    if (waiting) return;
    waiting = true;
    setTimeout(() => {
      waiting = false;
      void root.Storage.COMMON.save("", "", ovConst.storageOpts.DIALOGOPT, JSON.stringify({ sizes }));
    }, saveDelay);
  };
}
