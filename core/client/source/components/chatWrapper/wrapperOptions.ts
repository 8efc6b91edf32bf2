import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { RightSideOptions } from "./rightSide.ts";

/** What is kept of the window for each user. */
interface WrapperOptions extends RightSideOptions {
  leftWidth: number;
  rightWidth: number;
}

interface OptionsKeeper {
  /** Loads what is stored; nothing is written before that has come. */
  load(): Promise<Partial<WrapperOptions>>;
  /** Writes the changes of a moment together. */
  keep(changes: Partial<WrapperOptions>): void;
}

const saveDelay = 200;

export function createOptionsStore(root: RootScope): OptionsKeeper {
  let isLoaded = false;
  let changed: Partial<WrapperOptions> | undefined;

  return {
    async load() {
      const options = await root.Storage.options.load();
      isLoaded = true;
      if (typeof options.currentDownloadFolder === "string") {
        ovConst.currentDownloadFolder = options.currentDownloadFolder;
      }
      return options;
    },
    keep(changes) {
      if (!isLoaded) return;
      if (!changed) {
        setTimeout(() => {
          void root.Storage.options.save({ ...changed });
          changed = undefined;
        }, saveDelay);
      }
      changed = { ...changed, ...changes };
    },
  };
}
