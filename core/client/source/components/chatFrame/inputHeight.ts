import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

/** In pixels, for the head and a few messages. */
const reservedPx = 200;
const minHeightPx = 46;

interface InputHeight {
  readonly value: number;
  load(): Promise<void>;
  resize(height: number): void;
  keep(): void;
}

/** The minimum height of the input, which the user can change. A long text makes the input higher. */
export function inputHeight(root: RootScope, draw: () => void): InputHeight {
  let value = minHeightPx;

  function resize(wanted: number): void {
    value = Math.round(Math.max(Math.min(wanted, innerHeight - reservedPx), minHeightPx));
    draw();
  }

  return {
    get value() {
      return value;
    },
    async load() {
      const stored = Number(await root.Storage.COMMON.load("", "", ovConst.storageOpts.INPUTOPTS));
      if (stored) resize(stored);
    },
    resize,
    keep: () => void root.Storage.COMMON.save("", "", ovConst.storageOpts.INPUTOPTS, value),
  };
}
