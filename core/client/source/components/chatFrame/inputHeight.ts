import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

/** What the head and a few messages need beside it. */
const roomForOthers = 200;
const smallest = 46;

interface InputHeight {
  readonly value: number;
  load(): Promise<void>;
  resize(height: number): void;
  keep(): void;
}

/** The height of the input, as the user likes it; a long text makes it higher by itself. */
export function inputHeight(root: RootScope, draw: () => void): InputHeight {
  let value = smallest;

  function resize(wanted: number): void {
    value = Math.round(Math.max(Math.min(wanted, innerHeight - roomForOthers), smallest));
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
